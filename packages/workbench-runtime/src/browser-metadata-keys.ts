/** What the workbench page keeps of its browser, each a JSON text. */
export const browserMetadataKeys = Object.freeze({
  resourceSignals: "quillmoor.resource-signals.v1",
  sideChats: "quillmoor.side-chats.v1",
  pages: "quillmoor.browser-pages.v1",
  tabs: "quillmoor.browser-tabs.v1",
  bindings: "quillmoor.conversation-bindings.v1",
  /** A record whose values are the storage ids of the open tabs. */
  storage: "quillmoor.browser-storage.v1",
  /** A list of the storage ids of closed tabs that may have left data behind. */
  retiredStorage: "quillmoor.browser-retired-storage.v1",
});
