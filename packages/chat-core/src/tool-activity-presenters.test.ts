/*
 * Tests how the registry picks a presenter for a call and how it tells listeners of changes. The
 * presenters here put their own name in the summary, so a row shows who was picked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type ToolActivityBlock,
  type ToolActivityPresenter,
  ToolActivityPresenterRegistry,
} from "./tool-activity-presenters.ts";
import { genericFields } from "./tool-presentation.ts";

/**
 * The cast covers the members left out, which nothing here reads.
 */
const call = { kind: "dynamic", name: "known", id: "1", errorMessage: null, durationMs: null } as ToolActivityBlock;

/** Knows the calls named "known", and shows its own name. */
class Presenter implements ToolActivityPresenter {
  readonly name: string;
  readonly priority: number;
  readonly #hides: boolean;

  constructor(name: string, priority: number, hides = false) {
    this.name = name;
    this.priority = priority;
    this.#hides = hides;
  }

  matches(block: ToolActivityBlock) {
    return block.name === "known";
  }

  /**
   * Taking just "running" still satisfies the interface, because TypeScript compares the
   * parameters of methods in both directions.
   */
  present(_block: ToolActivityBlock, state: "running") {
    if (this.#hides) return null;
    const fields = { ...genericFields("key"), detail: null, canExpand: false, durationMs: null };
    return { ...fields, state, grouping: "groupable", icon: "agent", summary: this.name } as const;
  }
}

test("the presenter with the highest priority is asked first, then the one that was there first", () => {
  const registry = new ToolActivityPresenterRegistry();
  const shown = () => registry.resolve(call, "running")?.summary;
  // Of equal priority, the one registered earlier wins, whatever its name says.
  registry.register(new Presenter("second", 1));
  registry.register(new Presenter("first", 1));
  assert.equal(shown(), "second");
  const remove = registry.register(new Presenter("urgent", 2));
  assert.equal(shown(), "urgent");
  remove();
  assert.equal(shown(), "second");
});

test("a presenter that hides a call still claims it", () => {
  const registry = new ToolActivityPresenterRegistry();
  registry.register(new Presenter("shows", 1));
  registry.register(new Presenter("hides", 2, true));
  // Here the null is passed over and the next presenter asked, where claim stops at the first
  // match.
  assert.equal(registry.resolve(call, "running")?.summary, "shows");
  assert.deepEqual(registry.claim(call, "running"), { claimed: true, presentation: null });
  const stranger = { ...call, name: "unknown" };
  assert.equal(registry.resolve(stranger, "running"), null);
  assert.deepEqual(registry.claim(stranger, "running"), { claimed: false, presentation: null });
});

test("views hear of each change once, even when they leave and others come as they hear of it", () => {
  const { register, subscribe, getSnapshot } = boundRegistry();
  const heard: string[] = [];
  // Version 1 goes to a copy of the listeners, so "two" is still told though "one" leaves
  // meanwhile, and "three" first hears of version 2.
  const leave = subscribe(() => {
    heard.push(`one ${getSnapshot()}`);
    leave();
    subscribe(() => heard.push(`three ${getSnapshot()}`));
  });
  subscribe(() => heard.push(`two ${getSnapshot()}`));
  const remove = register(new Presenter("any", 1));
  remove();
  // The entry is gone by now, so this publishes nothing; otherwise a version 3 would be heard.
  remove();
  assert.deepEqual(heard, ["one 1", "two 1", "two 2", "three 2"]);
});

function boundRegistry() {
  const registry = new ToolActivityPresenterRegistry();
  // These two are arrow functions and keep their registry when taken off it; register is a plain
  // method that reads private fields through this, so it has to be bound.
  const { subscribe, getSnapshot } = registry;
  return { subscribe, getSnapshot, register: registry.register.bind(registry) };
}
