import type { Question } from "@quillmoor/desktop-runtime/contract/runtime";
import type { DesktopState } from "../desktop-state.ts";
import { type DesktopTextId, desktopText } from "../locales/desktop-text.ts";
import { isRelayUplink } from "../relay/relay-sleep.ts";
import { readChoice } from "../storage/stored-choice.ts";
import type { QuitDecision, QuitSource } from "./desktop-lifecycle.ts";

const BEHAVIOR_KEY = "quit-protection-behavior";

/** Decides whether the desktop may quit, and asks the person before that would end something that runs. */
export async function evaluateDesktopQuit(
  desktop: DesktopState,
  source: QuitSource,
  withdrawn?: AbortSignal,
): Promise<QuitDecision> {
  const tasks = desktop.powerSave.activeCount;
  if (source !== "app")
    return tasks === 0 || (await warnOfTasks(desktop, source, tasks, withdrawn)) ? "quit" : "cancel";
  const relay = isRelayUplink(desktop);
  if (!relay && tasks === 0) return "quit";
  const behavior = readChoice(desktop.productStorage, BEHAVIOR_KEY, ["ask", "hide", "quit"]);
  return behavior === "ask" ? askWhatToDo(desktop, relay, tasks, withdrawn) : behavior;
}

/** Answers whether the person quits anyway. */
async function warnOfTasks(
  desktop: DesktopState,
  source: "tray" | "update",
  tasks: number,
  withdrawn?: AbortSignal,
): Promise<boolean> {
  const text = (id: DesktopTextId) => desktopText(desktop.locale, id, { count: tasks });
  const { response } = await ask(desktop, withdrawn, {
    kind: "warning",
    message: text("desktop.quitConfirm.tasks.title"),
    detail: text(source === "tray" ? "desktop.quitConfirm.trayTasks.detail" : "desktop.quitConfirm.updateTasks.detail"),
    buttons: [
      text("desktop.quitConfirm.cancel"),
      text(source === "tray" ? "desktop.quitConfirm.quitNow" : "desktop.quitConfirm.updateNow"),
    ],
    defaultButton: 0,
    cancelButton: 0,
  });
  return response === 1;
}

async function askWhatToDo(
  desktop: DesktopState,
  relay: boolean,
  tasks: number,
  withdrawn?: AbortSignal,
): Promise<QuitDecision> {
  const text = (id: DesktopTextId) => desktopText(desktop.locale, id, { count: tasks });
  const running = relay ? (tasks > 0 ? "both" : "relay") : "tasks";
  const { response, checkboxChecked } = await ask(desktop, withdrawn, {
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
  });
  const decision = (["hide", "quit"] as const)[response];
  if (!decision) return "cancel";
  if (checkboxChecked) remember(desktop, decision);
  return decision;
}

/** A choice that can't be kept is asked for again next time. It holds for now all the same. */
function remember({ productStorage }: DesktopState, decision: QuitDecision): void {
  try {
    productStorage!.write(BEHAVIOR_KEY, decision);
  } catch (error) {
    console.error("[quillmoor quit] The choice couldn't be saved:", error);
  }
}

function ask({ runtime, mainWindow }: DesktopState, withdrawn: AbortSignal | undefined, question: Question) {
  if (!mainWindow || mainWindow.destroyed || !mainWindow.visible) return runtime.ask(question, undefined, withdrawn);
  // It may lie behind another program's.
  mainWindow.show();
  return runtime.ask(question, mainWindow, withdrawn);
}
