/*
 * Feeds whole verdicts to the schema and compares the messages it returns, in the order in which
 * its cross-field rules are declared. A sound verdict yields an empty list.
 */
import { expect, test } from "vitest";
import { verificationVerdictSchema } from "./research-verdict";

const cleared = { entities_checked: true, sources_grounded: true, gaps_cleared: true, contradictions_zero: true };
const doubted = { ...cleared, sources_grounded: false };
const gap = { desc: "城门何时关闭", source_hint: "设定卡：都城" };

const inconsistent = "pass 与 checklist 四判定不一致（许可=清单全过，非主观满足感）";
const passedWithGaps = "pass=true 但缺漏清单非空（gaps_cleared 与 gaps 内容矛盾）";
const refusedWithoutGaps = "pass=false 但缺漏清单为空（未过许可必须给出缺什么——空清单会让补查回合无从下手）";

// In the fourth row one false check makes `pass: true` break the first rule, and the gap breaks
// the second, so both are told. `escalate` does not excuse an empty gap list.
test.each([
  [{ checklist: cleared, pass: true, gaps: [] }, []],
  [{ checklist: doubted, pass: false, gaps: [gap] }, []],
  [{ checklist: cleared, pass: true, gaps: [gap] }, [passedWithGaps]],
  [{ checklist: doubted, pass: true, gaps: [gap] }, [inconsistent, passedWithGaps]],
  [{ checklist: doubted, pass: false, gaps: [], escalate: true }, [refusedWithoutGaps]],
])("a verdict that contradicts itself is told every contradiction: %j", (verdict, messages) => {
  const read = verificationVerdictSchema.safeParse({ suggestions: [], archive_issues: [], ...verdict });
  expect(read.error?.issues.map((issue) => issue.message) ?? []).toEqual(messages);
});
