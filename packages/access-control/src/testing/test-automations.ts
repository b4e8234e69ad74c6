/*
 * Sets up one owner, Ann, and gives short calls that take an automation from grant to run. The
 * grant comes first, the automation is created from the grant's id, and a run is claimed from the
 * automation; a step makes what it needs when the test passes nothing. These steps go through a
 * ledger built anew for each use, so what they leave behind is in the fixture's database and not
 * in this object.
 */
import { randomUUID } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { AutomationCaller } from "../automation/automation-core.ts";
import type { AutomationGrant } from "../automation/automation-grants.ts";
import { AutomationLedger } from "../automation/automation-ledger.ts";
import type { AutomationRun } from "../automation/automation-runs.ts";
import type { ProjectAutomation } from "../automation/project-automations.ts";
import type { ConversationDelegation } from "../collaboration/conversations/delegation-authorities.ts";
import { insertAuthority } from "../ledger/authority-writes.ts";
import { openTestCollaboration, type TestCollaboration } from "./test-collaboration.ts";

export const HOURLY = { kind: "cron", expression: "0 * * * *", timezone: "UTC" } as const;
export const SCRIPT = { kind: "script", hostId: "h", environment: "e", cwd: "/work", argv: ["make"] } as const;
/** Ann's own conversation is called "report". */
export const PROMPT = {
  kind: "cron",
  threadId: "report",
  environment: "container",
  prompt: "Write the report",
} as const;

/** Ann, and what runs in her name. */
export class TestAutomations {
  readonly fixture: TestCollaboration;
  readonly ann: ActorContext;

  constructor(fixture: TestCollaboration) {
    this.fixture = fixture;
    this.ann = fixture.human("Ann");
    // PROMPT names this thread, so it is registered as Ann's before a test can use that target.
    fixture.ownThread(this.ann, PROMPT.threadId);
  }

  /** As a request finds it that comes now. */
  get ledger(): AutomationLedger {
    // The time is read here, once. A ledger kept in a variable stays at that time when the test
    // moves the clock, so get a new one afterwards.
    return new AutomationLedger(this.fixture.database, this.fixture.clock.time);
  }

  /**
   * The random default gives each call a key of its own; a test that repeats a command has to pass
   * the same key both times.
   */
  command<Result = ProjectAutomation>(
    name: string,
    body: object,
    key: string = randomUUID(),
    caller: AutomationCaller = { context: this.ann },
  ): Result {
    return this.ledger.command(caller, name, body, key) as Result;
  }

  grantBody(target: object = SCRIPT) {
    return { serverId: this.fixture.host.serverId, projectId: "project", target, permissionProfile: "careful" };
  }

  grant(target?: object, caller: AutomationCaller = { context: this.ann }): AutomationGrant {
    // An omitted target arrives as undefined, which makes `grantBody` fall back to SCRIPT.
    const body = { ...this.grantBody(target), permissionSnapshot: "{}" };
    return this.ledger.grantCommand(caller, "create", body, randomUUID());
  }

  revoke(id: string): AutomationGrant {
    return this.ledger.grantCommand({ context: this.ann }, "revoke", { id }, randomUUID());
  }

  automation(target?: object, schedule: object = HOURLY): ProjectAutomation {
    return this.command("create", { grantId: this.grant(target).id, schedule });
  }

  /** An admitted run of an automation, by default of a new one. */
  run(automation: ProjectAutomation = this.automation(), occurrenceId: string = randomUUID()): AutomationRun {
    // The revision is the one in the object passed in, so an automation fetched before a change
    // claims with its old revision.
    return this.ledger.claim(automation.id, automation.revision, occurrenceId).run;
  }

  /** The authority of a thread that a run's turn has opened. */
  derive({ id, context }: ConversationDelegation): string {
    const { database, clock } = this.fixture;
    const made = { threadId: "child", inputId: randomUUID(), createdAt: clock.time };
    // The child takes over the delegation's context and expiry, and so doesn't outlast it. Its id
    // is needed for the next insert, which ties it to the delegation.
    const child = insertAuthority(database, { ...made, context, expiresAt: context.expiresAt });
    database.prepare("INSERT INTO quillmoor_delegation_roots VALUES (?, ?)").run(child, id);
    return child;
  }
}

export function openTestAutomations(): TestAutomations {
  return new TestAutomations(openTestCollaboration());
}
