import type { AutomationMethod } from "@quillmoor/browser-cdp/requests";

/** What the page says, in one language. */
export interface Texts {
  readonly language: string;
  readonly asTheSystem: string;
  readonly you: string;
  readonly conversationWith: (name: string) => string;
  readonly writeTo: (name: string) => string;
  readonly messageTo: (name: string) => string;
  readonly send: string;
  readonly earlier: string;
  readonly welcome: string;
  readonly welcomeMore: (name: string) => string;
  readonly isWorking: (name: string) => string;
  // How a message fares.
  readonly sending: string;
  readonly recorded: string;
  readonly queued: string;
  readonly isOnIt: (name: string) => string;
  readonly unanswered: string;
  readonly notSent: (reason: string) => string;
  readonly edit: string;
  readonly notKept: (reason: string) => string;
  readonly tooLong: (most: number) => string;
  readonly notTaken: (reason: string) => string;
  // The line at the foot.
  readonly connected: string;
  readonly connecting: string;
  readonly lost: string;
  readonly relayOff: string;
  readonly relayOn: string;
  readonly daemon: (pid: number, since: string) => string;
  readonly signedInAs: (name: string) => string;
  readonly signedOut: string;
  // The browser.
  readonly browser: string;
  readonly newTab: string;
  readonly closeTab: (name: string) => string;
  readonly address: string;
  readonly noWebAddress: (text: string) => string;
  readonly tabsNotKept: string;
  readonly noFiles: string;
  readonly back: string;
  readonly forward: string;
  readonly reload: string;
  readonly site: string;
  readonly sitePermissions: string;
  readonly clearData: string;
  readonly clearClosedData: string;
  // The line that lets an agent act in the browser.
  readonly agentDoes: string;
  readonly operations: { readonly [Method in AutomationMethod]: string };
  readonly whereAndWhat: string;
  readonly whatToWrite: { readonly [Method in AutomationMethod]: string };
  readonly letAgentAct: string;
  readonly done: string;
  readonly mayHaveChanged: string;
  // What came from outside.
  readonly openSettings: (section: string) => string;
  readonly openLink: (url: string) => string;
  readonly dismiss: string;
  readonly outside: string;
}

const ENGLISH: Texts = {
  language: "Language",
  asTheSystem: "System language",
  you: "You",
  conversationWith: (name) => `Conversation with ${name}`,
  writeTo: (name) => `Write to ${name}`,
  messageTo: (name) => `Message to ${name}`,
  send: "Send",
  earlier: "Show earlier messages",
  welcome: "What shall we begin with?",
  welcomeMore: (name) => `${name} reads what you write here, and answers.`,
  isWorking: (name) => `${name} is working`,
  sending: "Sending",
  recorded: "Recorded",
  queued: "Queued",
  isOnIt: (name) => `${name} is on it`,
  unanswered: "The work on this was cut off",
  notSent: (reason) => `Not sent: ${reason}`,
  edit: "Edit",
  notKept: (reason) => `What you write can't be saved, and would be gone after a reload or a restart: ${reason}`,
  tooLong: (most) => `This is too long to be sent: ${most} characters are the most.`,
  notTaken: (reason) => `Nobody works on this: ${reason}`,
  connected: "Connected",
  connecting: "Connecting",
  lost: "Connection lost, trying again",
  relayOff: "Remote control is off",
  relayOn: "Remote control is on",
  daemon: (pid, since) => `Daemon ${pid}, since ${since}`,
  signedInAs: (name) => `Signed in as ${name}`,
  signedOut: "Signed out",
  browser: "Browser",
  newTab: "New tab",
  closeTab: (name) => `Close ${name}`,
  address: "Address",
  noWebAddress: (text) => `This isn't the address of a web page: ${text}`,
  tabsNotKept:
    "Your tabs can't be saved any more. Clear the data of closed tabs. If that doesn't help, make sure that the disk has room, then quit Quillmoor and start it again.",
  noFiles: "Web pages can neither save nor open files here. For that, open the page in another browser.",
  back: "Back",
  forward: "Forward",
  reload: "Reload",
  site: "Site",
  sitePermissions: "What this site may do",
  clearData: "Clear this tab's data",
  clearClosedData: "Clear the data of closed tabs",
  agentDoes: "What an agent does",
  operations: {
    readContext: "Read",
    inspect: "Inspect",
    click: "Click",
    fill: "Fill",
    press: "Press",
    scroll: "Scroll",
    wait: "Wait",
  },
  whereAndWhat: "Where and what",
  whatToWrite: {
    readContext: "",
    inspect: "",
    click: "Name of a button or link",
    fill: "Name of a field = text",
    press: "Enter",
    scroll: "300",
    wait: "A text that will appear",
  },
  letAgentAct: "Let an agent act",
  done: "Done",
  mayHaveChanged: "The page may have changed.",
  openSettings: (section) => `The settings "${section}" were asked for. This workbench has none yet.`,
  openLink: (url) => `A link was opened: ${url}`,
  dismiss: "Dismiss",
  outside: "This is the inside of the desktop application. Start it with npm start.",
};

const CHINESE: Texts = {
  language: "语言",
  asTheSystem: "系统语言",
  you: "你",
  conversationWith: (name) => `与 ${name} 的对话`,
  writeTo: (name) => `写给 ${name}`,
  messageTo: (name) => `给 ${name} 的消息`,
  send: "发送",
  earlier: "显示更早的消息",
  welcome: "从哪里开始？",
  welcomeMore: (name) => `${name} 会阅读你写的内容并回复。`,
  isWorking: (name) => `${name} 正在工作`,
  sending: "正在发送",
  recorded: "已记录",
  queued: "已排队",
  isOnIt: (name) => `${name} 正在处理`,
  unanswered: "处理被中断",
  notSent: (reason) => `未发送：${reason}`,
  edit: "编辑",
  notKept: (reason) => `你写的内容无法保存，重新加载或重启后会丢失：${reason}`,
  tooLong: (most) => `内容太长，无法发送：最多 ${most} 个字符。`,
  notTaken: (reason) => `无人处理：${reason}`,
  connected: "已连接",
  connecting: "正在连接",
  lost: "连接已断开，正在重试",
  relayOff: "远程控制已关闭",
  relayOn: "远程控制已开启",
  daemon: (pid, since) => `后台进程 ${pid}，自 ${since}`,
  signedInAs: (name) => `已登录：${name}`,
  signedOut: "未登录",
  browser: "浏览器",
  newTab: "新标签页",
  closeTab: (name) => `关闭 ${name}`,
  address: "地址",
  noWebAddress: (text) => `这不是网页地址：${text}`,
  tabsNotKept:
    "标签页已无法保存。请清理已关闭标签的数据。如果仍无法保存，请确认磁盘有可用空间，然后退出并重新启动 Quillmoor。",
  noFiles: "此处的网页无法保存或打开文件。如有需要，请在其他浏览器中打开该页面。",
  back: "后退",
  forward: "前进",
  reload: "重新加载",
  site: "网站",
  sitePermissions: "网站权限",
  clearData: "清除此标签的数据",
  clearClosedData: "清理已关闭标签的数据",
  agentDoes: "智能体的操作",
  operations: {
    readContext: "阅读",
    inspect: "检查",
    click: "点击",
    fill: "填写",
    press: "按键",
    scroll: "滚动",
    wait: "等待",
  },
  whereAndWhat: "位置和内容",
  whatToWrite: {
    readContext: "",
    inspect: "",
    click: "按钮或链接的名称",
    fill: "输入框名称 = 文本",
    press: "Enter",
    scroll: "300",
    wait: "将出现的文本",
  },
  letAgentAct: "让智能体操作",
  done: "完成",
  mayHaveChanged: "页面可能已改变。",
  openSettings: (section) => `请求打开设置“${section}”，此工作台暂无设置。`,
  openLink: (url) => `打开了链接：${url}`,
  dismiss: "关闭",
  outside: "这是桌面应用的内部页面，请用 npm start 启动。",
};

export function textsFor(locale: string): Texts {
  return /^zh\b/i.test(locale) ? CHINESE : ENGLISH;
}
