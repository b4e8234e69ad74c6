import type { Point } from "../../contract/geometry.ts";
import type { Answer, Question } from "../../contract/runtime.ts";
import type { AppWindow } from "../../contract/window.ts";
import type { EnginePartition } from "../engine/partition.ts";
import { EnginePage } from "../page/page.ts";
import type { PageDocument } from "../page/page-document.ts";
import { BLANK } from "../page/page-navigation.ts";
import type { Step } from "../page/page-wish.ts";
import { isPress } from "../page/press.ts";
import type { GuestInput } from "../page-world/guest-element/guest-input.ts";
import type { Pasted } from "../page-world/guest-element/guest-pastes.ts";
import type { GuestLook } from "../page-world/guest-element/guests.ts";
import type { Whereabouts } from "../page-world/guest-page/guest-focus.ts";
import type { Picked } from "../page-world/guest-page/guest-pickers.ts";
import type { Theme } from "../theme.ts";
import { GuestClipboard } from "./guest-clipboard.ts";
import { GuestDrags, hearDragImages, isClick } from "./guest-drags.ts";
import { GuestFrames } from "./guest-frames.ts";
import { GuestPictures } from "./guest-pictures.ts";
import { GuestQuestions } from "./guest-questions.ts";
import type { PersonClipboard } from "./person-clipboard.ts";

/** What a guest needs of the desktop around it. */
export interface GuestHome {
  readonly theme: Theme;
  readonly clipboard: PersonClipboard;
  partition(name: string): EnginePartition;
  ask(question: Question, on: AppWindow | undefined, withdrawn: AbortSignal): Promise<Answer>;
  select(text: string): Promise<void>;
}

/** A page that an engine draws where nobody sees it, shown in an element of another page. */
export class Guest {
  readonly page: EnginePage;
  readonly #document: PageDocument;
  readonly #name: string;
  readonly #pictures: GuestPictures;
  readonly #questions: GuestQuestions;
  readonly #clipboard: GuestClipboard;
  readonly #frames = new GuestFrames();
  readonly #drags: GuestDrags;
  /** The document that the person sees. Until the next one has painted something, it is still the last. */
  #painted: PageDocument | null = null;
  /** Whether the person sees its element. */
  #isSeen = false;
  /** Tells the field for which the person chooses. */
  #pick: (picked: Picked) => Promise<unknown> = async () => {};
  /** Done when the page has heard what the person's next keys rely on: that they are there, and what they have pasted. */
  #isReady: Promise<unknown> = Promise.resolve();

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
      maySendAgain: (left) => this.#questions.maySendAgain(left),
    });
    this.#questions = new GuestQuestions(this.page, (question, withdrawn) =>
      home.ask(question, owner.window ?? undefined, withdrawn),
    );
    this.#pictures = new GuestPictures(this.page, (picture) => document.say("guest-frame", `${name} ${picture}`));
    this.page.on("opened", (session) => {
      session.parent!.send("Browser.setDownloadBehavior", { behavior: "deny" }).catch(ignoreGone);
      session.send("Page.setInterceptFileChooserDialog", { enabled: true, cancel: true }).catch(ignoreGone);
      for (const event of ["Page.downloadWillBegin", "Page.fileChooserOpened"] as const) {
        session.on(event, () => this.#isSeen && document.say("guest-file-refused", name));
      }
      hearDragImages(session).catch(ignoreGone);
    });
    for (const event of ["loaded", "moved"] as const) {
      this.page.on(event, () => this.#describe({ "guest-url": this.page.url() }));
    }
    this.page.on("pointer", ({ leave }) => {
      if (leave) this.page.change((session) => this.#frames.hearMove(session, session));
    });
    this.#drags = new GuestDrags(this.#frames, (dragged) => document.say("guest-drag", `${name} ${dragged}`));
    this.page.on("document", (shown) => {
      this.#drags.end();
      shown.on("drag", (dragged) => this.page.change(async (session) => this.#drags.hear(session, dragged)));
      shown.on("hover", (_, teller) => this.page.change((session) => this.#frames.hearMove(session, teller)));
      shown.on("press", (_, frame) => this.page.change(async (session) => this.#frames.hearPress(session, frame)));
      // Only a page that is just used may open one.
      const showList = { expression: "quillmoorShowList()", userGesture: true };
      shown.on("list", (_, frame, contextId) =>
        this.page.change(() => frame.send("Runtime.evaluate", { ...showList, contextId })),
      );
      shown.on("picker", (picker, frame, contextId) => {
        // An agent writes into the field instead.
        if (!this.page.backgroundThrottling) return;
        this.#pick = (picked) =>
          frame.send("Runtime.evaluate", { expression: `quillmoorPick(${JSON.stringify(picked)})`, contextId });
        document.say("guest-picker", `${name} ${picker}`);
      });
      shown.on("go", (step) => this.page.go(JSON.parse(step)));
      shown.on("painted", () => {
        this.#painted = shown;
      });
      shown.on("title", (title) => this.#describe({ "guest-title": JSON.parse(title) }));
      let hover = "";
      shown.on("hover", (look) => {
        if (look !== hover) document.say("guest-hover", `${name} ${look}`);
        hover = look;
      });
      shown.on("end", (isBackwards) => document.say("guest-end", `${name} ${isBackwards}`));
    });
    this.#clipboard = new GuestClipboard(this.page, home.clipboard, (text) => home.select(text));
    this.#describe({ "guest-id": String(this.page.id) });
  }

  /** What the page world tells of the guest's element. */
  hear(what: string, value: unknown): void {
    if (what === "input") void this.#input(value as GuestInput);
    else if (what === "pointer") this.page.emit("pointer", value as Point & { leave: boolean });
    else if (what === "picked") this.page.change(() => this.#pick(value as Picked));
    else if (what === "drawn") this.#pictures.acknowledge();
    else if (what === "active") this.#activate(value as boolean);
    else if (what === "focus") this.#before(() => this.#focus(value as Whereabouts));
    else if (what === "paste") this.#before(() => this.#clipboard.bring(value as Pasted));
    else if (what === "look") this.#look(value as GuestLook);
    else if (what === "src") this.page.follow((value as string) || BLANK);
    else if (what === "go") this.page.go(value as Step);
  }

  /** As if the person went elsewhere: when the page warns of unsaved work, they may stay. Fails when it is left once more. */
  async leave(): Promise<void> {
    // Whoever closes a tab knows which page asks, also where they don't see it.
    this.#questions.show(true);
    await this.page.load(BLANK);
    this.#questions.show(this.#isSeen);
  }

  #look(look: GuestLook): void {
    this.#pictures.follow(look);
    this.#isSeen = look.visible;
    this.#questions.show(look.visible);
  }

  /**
   * Not before the page has painted something: the person means what they see. Besides, it may hang, and the engine would ask
   * it what is under the mouse: when another page then takes its place, that one is deaf for 5 s.
   */
  async #input(input: GuestInput): Promise<void> {
    const { params } = input;
    if (isPress(params)) this.page.emit("press");
    const seen = this.#painted;
    const isThere = () => seen !== null && seen === this.page.document;
    if (isClick(input)) this.#before(async () => isThere() && this.#drags.arrive(await this.page.session));
    await this.#isReady;
    if (!isThere()) return;
    this.page.change((session) => {
      const heard = this.#drags.send(session, input);
      if (isPress(params) || isClick(input)) this.#clipboard.lend(heard);
      return heard;
    });
  }

  #before(action: () => Promise<unknown>): void {
    this.#isReady = this.#isReady.then(action).catch(ignoreGone);
  }

  async #focus(where: Whereabouts): Promise<void> {
    // Whoever leaves takes nothing from an agent that is writing there.
    if (where === "away" && !this.page.backgroundThrottling) return;
    const heard = this.page.document?.focus(where).catch(ignoreGone);
    // While the next document is awaited, the engine keeps this back, but not the mouse.
    if (!this.page.loading) await heard;
  }

  #activate(active: boolean): void {
    this.page.active = active;
    if (active) this.page.change((session) => session.send("Page.bringToFront"));
  }

  #describe(attributes: Record<string, string>): void {
    this.#document.say("guest-attributes", `${this.#name} ${JSON.stringify(attributes)}`);
  }
}

/** The guest went meanwhile, or its address doesn't load: the person sees that. */
function ignoreGone(): void {}
