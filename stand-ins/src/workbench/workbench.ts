/// <reference lib="dom" />
import { MAX_CONTENT } from "@quillmoor/access-control/ledger/fields";
import { Browser } from "./browser.ts";
import { DaemonLine } from "./daemon-line.ts";
import type { DesktopBridge, RelayStatus } from "./desktop-bridge.ts";
import { element } from "./element.ts";
import { KeptText } from "./kept-text.ts";
import { MessageLog, type ShownMessage, setText, shortTimes } from "./message-log.ts";
import { ignoreLostLine, Talk } from "./talk.ts";
import { type Texts, textsFor } from "./texts.ts";

/** The preference that holds the person's language; an empty one follows the system. */
const LANGUAGE = "locale.override";

/** The workbench page, from its title to the line at its foot. */
export class Workbench {
  readonly #desktop: DesktopBridge;
  readonly #line: DaemonLine;
  readonly #draft: KeptText;
  readonly #outbox: KeptText;
  readonly #talk: Talk;
  readonly #browser: Browser;
  readonly #log = new MessageLog(element("messages"), element("welcome"), (message) => this.#takeBack(message));
  #locale = navigator.language;
  #connection: "connecting" | "connected" | "lost" = "connecting";
  #relay: RelayStatus | null = null;
  /** Who is signed in; null for nobody, undefined as long as it isn't known. */
  #person: string | null | undefined;

  static async open(desktop: DesktopBridge): Promise<void> {
    const show = () => workbench.#show();
    const [draft, outbox] = await Promise.all([
      KeptText.read(desktop.clientResources, "conversation-draft", show),
      KeptText.read(desktop.clientResources, "conversation-outbox", show),
    ]);
    const workbench = new Workbench(desktop, draft, outbox);
    await workbench.#start();
  }

  private constructor(desktop: DesktopBridge, draft: KeptText, outbox: KeptText) {
    this.#desktop = desktop;
    this.#draft = draft;
    this.#outbox = outbox;
    this.#line = new DaemonLine({
      connected: (bot) => {
        this.#connection = "connected";
        this.#talk.resume(bot).catch(ignoreLostLine);
        void this.#lookAround();
      },
      lost: () => {
        this.#connection = "lost";
        this.#show();
      },
      notice: ({ method, params: { turnId } }) => {
        if (method === "turn/started") this.#talk.turnStarted(turnId);
        else this.#talk.turnCompleted(turnId).catch(ignoreLostLine);
      },
    });
    this.#talk = new Talk(this.#line, outbox, () => this.#show());
    this.#browser = new Browser(desktop, this.#texts, (text) => this.#notify(() => text));
  }

  async #start(): Promise<void> {
    this.#line.open();
    this.#followColours();
    this.#takeTexts();
    element("earlier").addEventListener("click", () => this.#talk.showEarlier().catch(ignoreLostLine));
    const language = element<HTMLSelectElement>("language");
    language.addEventListener("change", () => this.#chooseLanguage(language.value));
    // Its buttons get their names after this: a click that nobody hears yet would be lost.
    const [chosen] = await Promise.all([this.#chosenLanguage(), this.#browser.start()]);
    language.value = chosen;
    // Somebody may have chosen another one elsewhere.
    if (language.selectedIndex === -1) language.add(new Option(chosen, chosen, true, true));
    await this.#speak(chosen);
    await this.#takeRequests();
  }

  /** Enter sends, with Shift it begins a line. */
  #takeTexts(): void {
    const form = element<HTMLFormElement>("write");
    const field = element<HTMLTextAreaElement>("text");
    const send = element<HTMLButtonElement>("send");
    field.value = this.#draft.text;
    // Not before: the draft would take the place of what is written there.
    field.disabled = false;
    const written = () => writable(field.value).trimEnd();
    const follow = () => {
      const { length } = written();
      send.disabled = length === 0;
      // The field shows it to whoever tries to send, for as long as it is true.
      field.setCustomValidity(length > MAX_CONTENT ? this.#texts.tooLong(MAX_CONTENT) : "");
      this.#draft.keep(field.value);
    };
    field.addEventListener("input", follow);
    field.addEventListener("keydown", (event) => {
      // While a word is being composed, Enter belongs to that.
      if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
      event.preventDefault();
      form.requestSubmit();
    });
    form.addEventListener("submit", (event) => {
      event.preventDefault();
      const text = written();
      if (text === "") return;
      // Before it leaves the draft: whatever ends meanwhile, it is kept.
      this.#talk.send(text).catch(ignoreLostLine);
      // Else whoever has read further up wouldn't see it.
      this.#log.goToEnd();
      field.value = "";
      field.focus();
      follow();
    });
    follow();
    field.focus();
  }

  /** A refused text goes back into the field, before what is written there by now. */
  #takeBack({ key, text }: ShownMessage): void {
    const field = element<HTMLTextAreaElement>("text");
    field.value = field.value === "" ? text : `${text}\n${field.value}`;
    field.dispatchEvent(new Event("input"));
    field.focus();
    // Only now: whatever ends meanwhile, it is kept.
    this.#talk.forget(key);
  }

  // What came before the page was there, and what comes while it is.

  async #takeRequests(): Promise<void> {
    const { relay, navigation } = this.#desktop;
    const openLink = (url: string) => this.#notify((texts) => texts.openLink(url));
    const openSettings = (section: string) => this.#notify((texts) => texts.openSettings(section));
    // The list holds what comes as an event too, so that is only the sign to read it.
    const collectPairUrls = async () => {
      for (const url of await relay.consumePairUrls()) openLink(url);
    };
    const collectHubUrls = async () => {
      for (const url of await relay.consumeHubEnrollUrls()) openLink(url);
    };
    relay.onPairUrl(collectPairUrls);
    relay.onHubEnrollUrl(collectHubUrls);
    navigation.onOpenSettings(openSettings);
    await Promise.all([collectPairUrls(), collectHubUrls()]);
    const section = await navigation.consumePendingSettings();
    if (section) openSettings(section);
  }

  #notify(tell: (texts: Texts) => string): void {
    const text = tell(this.#texts);
    const notices = element("notices");
    if ([...notices.children].some(({ firstChild }) => firstChild?.textContent === text)) return;
    const notice = document.createElement("p");
    notice.className = "notice";
    const dismiss = document.createElement("button");
    dismiss.type = "button";
    dismiss.textContent = this.#texts.dismiss;
    dismiss.addEventListener("click", () => notice.remove());
    notice.append(text, dismiss);
    notices.append(notice);
  }

  // Language and colours

  get #texts(): Texts {
    return textsFor(this.#locale);
  }

  async #chosenLanguage(): Promise<string> {
    const preference = await this.#desktop.uiPreferences.load(LANGUAGE);
    return preference ? JSON.parse(preference.valueJson) : "";
  }

  async #chooseLanguage(language: string): Promise<void> {
    const { uiPreferences, locale } = this.#desktop;
    const revision = (await uiPreferences.load(LANGUAGE))?.revision ?? 0;
    await uiPreferences.compareAndSet(LANGUAGE, revision, JSON.stringify(language));
    await this.#speak(language);
    await locale.setApplicationLocale(this.#locale);
  }

  async #speak(language: string): Promise<void> {
    this.#locale = language || (await this.#desktop.locale.getSystemLocale());
    document.documentElement.lang = this.#locale;
    this.#browser.speak(this.#texts);
    this.#show();
  }

  /** The window's frame and its first, empty moment look like the page. */
  #followColours(): void {
    const dark = matchMedia("(prefers-color-scheme: dark)");
    const tell = () =>
      this.#desktop.setWindowAppearance({ themeSource: "system", resolvedTheme: dark.matches ? "dark" : "light" });
    dark.addEventListener("change", tell);
    tell();
  }

  // What is shown

  #show(): void {
    const texts = this.#texts;
    const name = this.#talk.botName;
    const messages = this.#talk.shown(texts);
    this.#log.show(messages, this.#locale);
    setText(element("name"), name || "Quillmoor");
    setText(element("send"), texts.send);
    setText(element("earlier"), texts.earlier);
    element("earlier").hidden = !this.#talk.hasEarlier;
    element("messages").ariaLabel = texts.conversationWith(name);
    element("text").ariaLabel = texts.messageTo(name);
    element<HTMLTextAreaElement>("text").placeholder = texts.writeTo(name);
    element("language").ariaLabel = texts.language;
    setText(element("language").querySelector("option")!, texts.asTheSystem);

    const welcome = element("welcome");
    welcome.hidden = name === "" || messages.length > 0;
    setText(welcome.querySelector("b")!, texts.welcome);
    setText(welcome.querySelector("span")!, texts.welcomeMore(name));
    element("working").hidden = !this.#talk.isWorking;
    setText(element("working"), texts.isWorking(name));
    const failure = this.#draft.failure ?? this.#outbox.failure;
    element("not-kept").hidden = failure === null;
    if (failure !== null) setText(element("not-kept"), texts.notKept(failure));
    this.#showFoot(texts);
  }

  #showFoot(texts: Texts): void {
    const { kind, versions } = this.#desktop;
    element("connection").className = `state ${this.#connection}`;
    setText(element("connection"), texts[this.#connection]);
    if (this.#relay) {
      const { enrolled, daemonProcessId, daemonStartedAt } = this.#relay;
      setText(element("relay"), enrolled ? texts.relayOn : texts.relayOff);
      setText(element("daemon"), texts.daemon(daemonProcessId, shortTimes(this.#locale)(daemonStartedAt)));
    }
    if (this.#person !== undefined) {
      setText(element("account"), this.#person === null ? texts.signedOut : texts.signedInAs(this.#person));
    }
    setText(element("runtime"), `${kind} ${versions[kind]}`);
  }

  /** Which daemon this is, and whether it knows the person. */
  async #lookAround(): Promise<void> {
    const [relay, session] = await Promise.allSettled([
      this.#desktop.relay.invoke("status"),
      fetch("/__quillmoor_account/session"),
    ]);
    if (relay.status === "fulfilled") this.#relay = relay.value;
    const isSignedIn = session.status === "fulfilled" && session.value.ok;
    this.#person = isSignedIn ? (await session.value.json()).displayName : null;
    this.#show();
  }
}

/** Without the control characters that a paste may bring along, and that no message may hold. */
function writable(text: string): string {
  return text.replaceAll(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g, "");
}
