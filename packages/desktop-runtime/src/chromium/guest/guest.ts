import type { Point } from "../../contract/geometry.ts";
import type { Answer, Question } from "../../contract/runtime.ts";
import type { AppWindow } from "../../contract/window.ts";
import type { EnginePartition } from "../engine/partition.ts";
import { EnginePage } from "../page/page.ts";
import type { PageDocument } from "../page/page-document.ts";
import type { Step } from "../page/page-wish.ts";
import { isPress } from "../page/press.ts";
import type { GuestInput, GuestLook } from "../page-world/guests.ts";
import type { Theme } from "../theme.ts";
import { GuestPictures } from "./guest-pictures.ts";
import { GuestQuestions } from "./guest-questions.ts";

/** What a guest needs of the desktop around it. */
export interface GuestHome {
  readonly theme: Theme;
  partition(name: string): EnginePartition;
  ask(question: Question, on: AppWindow | undefined, withdrawn: AbortSignal): Promise<Answer>;
  writeClipboard(item: { text?: string; html?: string }): Promise<void>;
}

/** A page that an engine draws where nobody sees it, shown in an element of another page. */
export class Guest {
  readonly page: EnginePage;
  readonly #document: PageDocument;
  readonly #name: string;
  readonly #pictures: GuestPictures;
  readonly #questions: GuestQuestions;
  /** Done when the document has painted something, with false when it has gone before. */
  #isPainted = Promise.resolve(true);

  /** `name` is the element's, in the document that shows the guest. */
  constructor(home: GuestHome, partition: EnginePartition, owner: EnginePage, document: PageDocument, name: string) {
    this.#document = document;
    this.#name = name;
    const { theme } = home;
    this.page = new EnginePage({
      window: null,
      bridge: null,
      partition,
      theme,
      ask: (dialog) => this.#questions.answer(dialog),
    });
    this.#questions = new GuestQuestions(this.page, (question, withdrawn) =>
      home.ask(question, owner.window ?? undefined, withdrawn),
    );
    this.#pictures = new GuestPictures(this.page, (picture) => document.say("guest-frame", `${name} ${picture}`));
    this.page.on("opened", (session) => {
      session.parent!.send("Browser.setDownloadBehavior", { behavior: "deny" }).catch(ignoreGone);
    });
    for (const event of ["loaded", "moved"] as const) {
      this.page.on(event, () => this.#describe({ "guest-url": this.page.url() }));
    }
    this.page.on("document", (shown) => {
      this.#isPainted = new Promise((resolve) => {
        shown.on("painted", () => resolve(true));
        shown.on("left", () => resolve(false));
      });
      shown.on("title", (title) => this.#describe({ "guest-title": JSON.parse(title) }));
      shown.on("copied", (item) => void home.writeClipboard(JSON.parse(item)).catch(ignoreGone));
    });
    this.#describe({ "guest-id": String(this.page.id) });
  }

  /** What the page world tells of the guest's element. */
  hear(what: string, value: unknown): void {
    if (what === "input") void this.#input(value as GuestInput);
    else if (what === "pointer") this.page.emit("pointer", value as Point & { leave: boolean });
    else if (what === "drawn") this.#pictures.acknowledge();
    else if (what === "focus") this.#focus(value as boolean);
    else if (what === "look") this.#look(value as GuestLook);
    else if (what === "src") this.page.follow((value as string) || "about:blank");
    else if (what === "go") this.page.go(value as Step);
  }

  #look(look: GuestLook): void {
    this.#pictures.follow(look);
    this.#questions.show(look.visible);
  }

  /**
   * Not before the page has painted something. It may hang, and the engine would ask it what is under the mouse: when another
   * page then takes its place, that one is deaf for 5 s.
   */
  async #input({ method, params }: GuestInput): Promise<void> {
    if (isPress(params)) this.page.emit("press");
    if (!(await this.#isPainted)) return;
    this.page.change((session) => session.send(method as "Input.dispatchMouseEvent", params as never));
  }

  #focus(active: boolean): void {
    this.page.active = active;
    if (active) this.page.change((session) => session.send("Page.bringToFront"));
  }

  #describe(attributes: Record<string, string>): void {
    this.#document.say("guest-attributes", `${this.#name} ${JSON.stringify(attributes)}`);
  }
}

/** The guest went meanwhile, or its address doesn't load: the person sees that. */
function ignoreGone(): void {}
