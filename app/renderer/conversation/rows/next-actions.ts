import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import type { NextAction, NextActionHints } from './transcript-row';

const trimmed = (value: unknown): string | null => (hasText(value) ? value.trim() : null);
const executorOf = (value: unknown) =>
  value === 'claude' || value === 'codex' ? value : undefined;

/** Parses the hints of a suggested action. Their keys may be in snake case or in camel case. */
function parseNextActionHints(hints: unknown): NextActionHints | null {
  if (!isRecord(hints)) return null;
  const blocks = [hints.source_block_ids, hints.sourceBlockIds].find(Array.isArray) ?? [];
  return {
    actionKind: trimmed(hints.action_kind ?? hints.actionKind),
    preferredExecutor: executorOf(hints.preferred_executor ?? hints.preferredExecutor),
    fallbackExecutor: executorOf(hints.fallback_executor ?? hints.fallbackExecutor),
    sourceBlockIds: blocks.filter(hasText),
  };
}

/** Parses the next steps that the agent suggests, and leaves out incomplete ones. */
export function parseNextActions(data: unknown, turnId: string): NextAction[] {
  const actions = isRecord(data) && Array.isArray(data.actions) ? data.actions : [];
  return actions.flatMap((action: unknown) => {
    if (!isRecord(action)) return [];
    const [id, label, prompt] = [action.id, action.label, action.prompt].map(trimmed);
    return id && label && prompt
      ? [{ id, turnId, label, prompt, hints: parseNextActionHints(action.hints) }]
      : [];
  });
}
