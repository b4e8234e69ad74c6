import type { Answer, Question } from "@quillmoor/desktop-runtime/contract/runtime";
import type { DesktopState } from "../desktop-state.ts";
import { type DesktopTextId, desktopText } from "../locales/desktop-text.ts";
import { isRelayUplink } from "../relay/relay-sleep.ts";
import { readChoice } from "../storage/stored-choice.ts";
import type { QuitDecision, QuitSource } from "./desktop-lifecycle.ts";

const BEHAVIOR_KEY = "quit-protection-behavior";

/** Whoever has pressed Ctrl-C there may not see the window. */
const TO_TERMINAL = {
  ask: "Quillmoor is at work, and its window asks whether to quit. Another Ctrl-C here quits at once.",
  hide: "Quillmoor is at work, and goes on without its window. Another Ctrl-C here quits at once.",
};

/** What was at work when the terminal was told that another Ctrl+C quits at once. */
export interface ToldOfCtrlC {
  readonly relay: boolean;
  readonly work: symbol | null;
  isAsking: boolean;
}

/** Whether Ctrl+C quits at once: the terminal says so, and the question is still open or the same work goes on. */
export function isAnotherCtrlC(desktop: DesktopState): boolean {
  const { toldOfCtrlC: told, powerSave } = desktop;
  if (told === null) return false;
  return (
    told.isAsking || (told.relay && isRelayUplink(desktop)) || (told.work !== null && told.work === powerSave.work)
  );
}

/** Decides whether the desktop may quit, and asks the person before that would end something that runs. */
export async function evaluateDesktopQuit(
  desktop: DesktopState,
  source: QuitSource,
  withdrawn?: AbortSignal,
): Promise<QuitDecision> {
  const tasks = desktop.powerSave.activeCount;
  if (source !== "app") {
    if (tasks === 0) return "quit";
    const { response } = await ask(desktop, taskWarning(desktop, source, tasks), withdrawn);
    return response === 1 ? "quit" : "cancel";
  }
  const relay = isRelayUplink(desktop);
  if (!relay && tasks === 0) return "quit";
  const behavior = readChoice(desktop.productStorage, BEHAVIOR_KEY, ["ask", "hide", "quit"]);
  if (behavior === "quit") return "quit";
  console.log(TO_TERMINAL[behavior]);
  const told: ToldOfCtrlC = { relay, work: desktop.powerSave.work, isAsking: behavior === "ask" };
  desktop.toldOfCtrlC = told;
  if (behavior === "hide") return "hide";
  const question = whatToDo(desktop, relay, tasks);
  const { response, checkboxChecked } = await ask(desktop, question, withdrawn)
    .catch((error) => withoutScreen(error, question))
    .finally(() => {
      told.isAsking = false;
    });
  const decision = (["hide", "quit"] as const)[response];
  if (!decision) return "cancel";
  if (checkboxChecked) remember(desktop, decision);
  return decision;
}

function taskWarning(desktop: DesktopState, source: "tray" | "update", tasks: number): Question {
  const text = (id: DesktopTextId) => desktopText(desktop.locale, id, { count: tasks });
  return {
    kind: "warning",
    message: text("desktop.quitConfirm.tasks.title"),
    detail: text(source === "tray" ? "desktop.quitConfirm.trayTasks.detail" : "desktop.quitConfirm.updateTasks.detail"),
    buttons: [
      text("desktop.quitConfirm.cancel"),
      text(source === "tray" ? "desktop.quitConfirm.quitNow" : "desktop.quitConfirm.updateNow"),
    ],
    defaultButton: 0,
    cancelButton: 0,
  };
}

function whatToDo(desktop: DesktopState, relay: boolean, tasks: number): Question {
  const text = (id: DesktopTextId) => desktopText(desktop.locale, id, { count: tasks });
  const running = relay ? (tasks > 0 ? "both" : "relay") : "tasks";
  return {
    kind: "question",
    message: text(`desktop.quitConfirm.${running}.title`),
    detail: text("desktop.quitConfirm.app.detail"),
    buttons: [
      text("desktop.quitConfirm.keepRunning"),
      text("desktop.quitConfirm.quitNow"),
      text("desktop.quitConfirm.cancel"),
    ],
    defaultButton: 0,
    cancelButton: 2,
    checkbox: text("desktop.quitConfirm.remember"),
  };
}

/** The screen may have gone since the start. The terminal has been told how to quit all the same. */
function withoutScreen(error: NodeJS.ErrnoException, { cancelButton }: Question): Answer {
  if (error.code !== "NO_SCREEN") throw error;
  console.log(`The question can't be shown. ${error.message}`);
  return { response: cancelButton, checkboxChecked: false };
}

/** A choice that can't be kept is asked for again next time. It holds for now all the same. */
function remember({ productStorage }: DesktopState, decision: QuitDecision): void {
  try {
    productStorage!.write(BEHAVIOR_KEY, decision);
  } catch (error) {
    console.error("[quillmoor quit] The choice couldn't be saved:", error);
  }
}

function ask({ runtime, mainWindow }: DesktopState, question: Question, withdrawn?: AbortSignal) {
  if (!mainWindow || mainWindow.destroyed || !mainWindow.visible) return runtime.ask(question, undefined, withdrawn);
  // It may lie behind another program's.
  mainWindow.show();
  return runtime.ask(question, mainWindow, withdrawn);
}
