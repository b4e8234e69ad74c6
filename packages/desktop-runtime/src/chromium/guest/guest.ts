import type { Point } from "../../contract/geometry.ts";
import type { Answer, Question } from "../../contract/runtime.ts";
import type { AppWindow } from "../../contract/window.ts";
import { pageScript } from "../../page-script.ts";
import type { EnginePartition } from "../engine/partition.ts";
import type { Session } from "../engine/pipe-client.ts";
import { EnginePage } from "../page/page.ts";
import type { PageDocument } from "../page/page-document.ts";
import { BLANK } from "../page/page-navigation.ts";
import { isPress } from "../page/press.ts";
import { clipboardUse } from "../page-world/clipboard-keys.ts";
import type { GuestInput } from "../page-world/guest-element/guest-input.ts";
import type { Paste, Pasted } from "../page-world/guest-element/guest-pastes.ts";
import type { GuestLook } from "../page-world/guest-element/guests.ts";
import type { Whereabouts } from "../page-world/guest-page/guest-focus.ts";
import type { Picked } from "../page-world/guest-page/guest-pickers.ts";
import { type GuestTidings, STEPS, type Step } from "../page-world/pieces.ts";
import { Theme } from "../theme.ts";
import { GuestClipboard } from "./guest-clipboard.ts";
import { GuestDrags, inTime, isClick } from "./guest-drags.ts";
import { GuestFields } from "./guest-fields.ts";
import { GuestPictures } from "./guest-pictures.ts";
import { GuestQuestions } from "./guest-questions.ts";
import type { PersonClipboard } from "./person-clipboard.ts";

/** What a guest needs of the desktop around it. */
export interface GuestHome {
  readonly clipboard: PersonClipboard;
  partition(name: string): EnginePartition;
  ask(question: Question, on: AppWindow | undefined, withdrawn: AbortSignal): Promise<Answer>;
  select(text: string): Promise<void>;
}

/** Tells the element that shows the guest. */
export type TellElement = (tidings: GuestTidings, rest?: string) => void;

/** A page that an engine draws where nobody sees it, shown in an element of another page. */
export class Guest {
  readonly page: EnginePage;
  readonly #tell: TellElement;
  readonly #pictures: GuestPictures;
  readonly #fields: GuestFields;
  readonly #questions: GuestQuestions;
  readonly #clipboard: GuestClipboard;
  readonly #drags: GuestDrags;
  /** That of the page around it: an engine without a window doesn't know the system's. */
  readonly #theme = new Theme();
  /** The document that the person sees. Until the next one has painted something, it is still the last. */
  #painted: PageDocument | null = null;
  /** Whether the person sees its element. */
  #isSeen = false;
  /** Somebody has used the page since it was last sent somewhere. Else it could keep the person from leaving it. */
  #isPressed = false;
  /** Done when the page has heard what the person's next keys rely on: that they are there, and what they have pasted. */
  #isReady: Promise<unknown> = Promise.resolve();
  /** Done when the page has heard all that the person has done so far. */
  #heard: Promise<unknown> = Promise.resolve();

  constructor(home: GuestHome, partition: EnginePartition, owner: EnginePage, tell: TellElement) {
    this.#tell = tell;
    this.page = new EnginePage({
      window: null,
      bridge: null,
      partition,
      theme: this.#theme,
      ask: (dialog) => this.#questions.answer(dialog),
      maySendAgain: (left) => this.#questions.maySendAgain(left),
    });
    this.#questions = new GuestQuestions(this.page, (question, withdrawn) =>
      home.ask(question, owner.window ?? undefined, withdrawn),
    );
    this.#pictures = new GuestPictures(this.page, (picture) => tell("guest-frame", picture));
    this.page.on("opened", (session) => {
      session.parent!.send("Browser.setDownloadBehavior", { behavior: "deny" }).catch(ignoreGone);
      session.send("Page.setInterceptFileChooserDialog", { enabled: true, cancel: true }).catch(ignoreGone);
      // With authenticators of its own, of which there are none: it would ask for the person's where nobody sees it.
      session.send("WebAuthn.enable", { enableUI: false }).catch(ignoreGone);
      for (const event of ["Page.downloadWillBegin", "Page.fileChooserOpened"] as const) {
        session.on(event, () => this.#isSeen && tell("guest-file-refused"));
      }
      addScript(session);
    });
    const tellAddress = () => this.#describe({ "guest-url": this.page.address });
    this.page.on("moved", tellAddress);
    // The empty page with which a tab begins has no other address than the engine's own.
    this.page.on("loaded", () => this.page.url() === BLANK && tellAddress());
    this.page.on("press", () => {
      this.#isPressed = true;
    });
    this.page.on("sentAway", () => {
      this.#isPressed = false;
    });
    this.#drags = new GuestDrags(this.page, (dragged) => tell("guest-drag", dragged));
    this.#fields = new GuestFields(this.page, (picker) => tell("guest-picker", picker));
    this.page.on("document", (shown) => {
      shown.on("go", (wanted) => {
        const step = STEPS.find((each) => each === wanted);
        if (step !== undefined && this.#isPressed) this.page.go(step);
      });
      shown.on("painted", () => {
        this.#painted = shown;
      });
      shown.on("title", (title) => this.#describe({ "guest-title": title }));
      let hover = "";
      shown.on("hover", (look) => {
        if (look !== hover) tell("guest-hover", look);
        hover = look;
      });
      shown.on("writing", (takesText) => tell("guest-writing", takesText));
      shown.on("zoom", (zoom) => tell("guest-zoom", zoom));
      shown.on("end", (isBackwards) => tell("guest-end", isBackwards));
    });
    this.#clipboard = new GuestClipboard(this.page, home.clipboard, (text) => home.select(text));
    this.#describe({ "guest-id": String(this.page.id) });
  }

  /** What the page world tells of the guest's element. */
  hear(what: string, value: unknown): void {
    if (what === "input") this.#input(value as GuestInput);
    else if (what === "paste") this.#input((value as Paste).key, (value as Paste).pasted);
    else if (what === "pointer") this.page.emit("pointer", value as Point & { leave: boolean });
    else if (what === "picked") this.#fields.pick(value as Picked);
    else if (what === "drawn") this.#pictures.acknowledge();
    else if (what === "active") this.#activate(value as boolean);
    else if (what === "focus") this.#focus(value as Whereabouts);
    else if (what === "look") this.#look(value as GuestLook);
    else if (what === "colours") this.#theme.setSource(value as "light" | "dark");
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
  #input(input: GuestInput, pasted: Pasted | null = null): void {
    const { params } = input;
    this.#pictures.quicken();
    if (isPress(params)) this.page.emit("press");
    const seen = this.#painted;
    const isThere = () => seen !== null && seen === this.page.document;
    if (isClick(input)) this.#before(async () => isThere() && this.#drags.arrive(await this.page.session));
    const send = async () => {
      if (!isThere()) return;
      await this.page.change((session) => {
        const heard = this.#drags.send(session, input);
        if (isPress(params) || isClick(input)) this.#clipboard.lend(heard);
        return heard;
      });
    };
    if (pasted !== null) this.#before(() => this.#clipboard.paste(pasted, send));
    else if (clipboardUse(params) === "copy") this.#before(() => this.#clipboard.copy(send));
    else this.#heard = Promise.all([this.#heard, this.#isReady.then(send)]).then(() => {});
  }

  #before(action: () => Promise<unknown>): void {
    this.#isReady = this.#isReady.then(action).catch(ignoreGone);
  }

  #focus(where: Whereabouts): void {
    const heard = this.#heard;
    this.#before(async () => {
      if (where === "away") {
        // Whoever leaves takes nothing from an agent that is writing there.
        if (!this.page.backgroundThrottling) return;
        // What they have typed would be lost without the focus.
        await inTime(heard);
      }
      const known = this.page.document?.focus(where).catch(ignoreGone);
      // While the next document is awaited, the engine keeps this back, but not the mouse.
      if (!this.page.loading) await known;
    });
  }

  #activate(active: boolean): void {
    this.page.active = active;
    if (active) this.page.change((session) => session.send("Page.bringToFront"));
  }

  #describe(attributes: Record<string, string>): void {
    this.#tell("guest-attributes", JSON.stringify(attributes));
  }
}

let script: string | undefined;

/** Also to frames of other sites, which are pages of their own for the engine. */
function addScript(page: Session): void {
  page.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    if (targetInfo.type === "iframe") addScript(page.below(sessionId)!);
  });
  script ??= pageScript(import.meta.url, "guest");
  page.send("Page.addScriptToEvaluateOnNewDocument", { source: script, runImmediately: true }).catch(ignoreGone);
}

/** The guest went meanwhile, or its address doesn't load: the person sees that. */
function ignoreGone(): void {}
