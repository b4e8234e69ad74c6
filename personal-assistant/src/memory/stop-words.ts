/** Words that say nothing about what a query wants to recall. */
export const queryStopWords: ReadonlySet<string> = new Set([
  ..."a an the i me my we our you your it its this that these those am is are was were be been being".split(" "),
  ..."do does did have has had to of in on at for from with by as and or but if so".split(" "),
  ..."can could would should will may might please tell know about how what which who when where why".split(" "),
  ..."some any very just also".split(" "),
  ..."我 你 您 我们 我的 你的 请 请问 可以 能 不能 吗 呢 啊 了 的 地 得 和 与 或 在 到 对 把 被 是 有 没有".split(" "),
  ..."这个 那个 一下 一个 一些 什么 怎么 如何 为什么 是否 想 要".split(" "),
]);
