/*
 * Runs each handler rule's detector over a chapter and turns its findings into hits. The result
 * follows the order of the rules. Findings that the rule's scope does not admit are dropped before
 * they are turned into hits.
 */
import type { HandlerRule } from "../rules/rule-record";
import { admitsFinding } from "../scan/position-window";
import { buildLineStarts } from "../scan/positions";
import { type ScanHit, toScanHit } from "../scan/regex-rules";
import type { ScanContext } from "../scan/scan-context";
import { type HandlerScanContext, prepareHandlerScanContext } from "./handler-context";
import { HANDLER_REGISTRY } from "./handler-registry";

export function scanHandlerRules(context: ScanContext, handlerRules: readonly HandlerRule[]): ScanHit[] {
  if (handlerRules.length === 0) return [];
  const lines = buildLineStarts(context.content);
  // Most rules look at the same paragraphs, which take longer to cut out than to judge.
  const prepared = new Map<string, HandlerScanContext>();
  return handlerRules.flatMap((rule) => {
    const { scope, handler } = rule;
    // The shared context carries the scope of the first rule with this look, so a detector may
    // rely on its layer and position alone. The filter below goes by each rule's own scope.
    const look = JSON.stringify([scope.layer, scope.position]);
    const handlerContext = prepared.get(look) ?? prepareHandlerScanContext(context, scope);
    prepared.set(look, handlerContext);
    const findings = HANDLER_REGISTRY.get(handler.name)?.(handlerContext) ?? [];
    return findings
      .filter(({ index, length }) =>
        admitsFinding(context, scope, handlerContext.positionWindow, index, index + length),
      )
      .map(({ index, length, message }) => {
        const hit = toScanHit(context.content, lines, rule, index, length);
        return message ? { ...hit, detail: message } : hit;
      });
  });
}
