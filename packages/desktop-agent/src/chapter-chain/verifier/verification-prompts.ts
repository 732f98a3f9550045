/** Ends the check. */
export const VERIFIER_STOP_MARKER = "<VERIFICATION_VERDICT_READY>";

/**
 * The marker is set in from the constant that the loop also stops on, so the two cannot drift
 * apart.
 */
export const VERIFICATION_PROMPT = `对照上面的任务卡，核查写手的调查简报，判断现在能不能动笔。

逐项看：
- 任务卡点到的每个人物、物件、地方和每一场，简报里有没有查过的记录。
- key_facts 的来处是不是真的、查不查得到。挑要紧的几条用查询工具抽查，不必条条都查。
- 还缺什么。从任务卡往外想：不猜就写出这一章，还得知道哪些事？不要只看简报写了什么。哪里都还没有写过的事由写手自己定，不算缺。

缺的写进 gaps：缺什么，到哪里去找。你只指路，不替写手查完。任务卡和材料互相矛盾，contradictions_zero 判 false，escalate 写 true。设定卡像是过时了或自相矛盾，写进 archive_issues。叙事上的建议写进 suggestions，可以用程序统计作依据；建议不影响许可，不能因为写手没有采纳就不放行。

照系统提示里的格式交结论的 JSON，然后另起一行写 ${VERIFIER_STOP_MARKER}`;

/**
 * Repeats the rule that links checklist, pass and gaps, since a well-formed verdict can still be
 * refused for breaking it.
 */
export function verdictRetryPrompt(error: string): string {
  return `上一次的结论读不出来（错误：${error}）。
对照系统提示检查字段名和格式：四项检查全为 true，pass 才是 true，否则是 false；pass 是 false 时，gaps 不能空着。把整份 JSON 重新交一遍，然后另起一行写 ${VERIFIER_STOP_MARKER}`;
}
