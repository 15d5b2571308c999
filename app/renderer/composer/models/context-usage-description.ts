/*
 * Estimates the tokens of the draft from its length, adds them to the reported usage and compares
 * the sum with the context window. The percentage, the level and the texts follow from that
 * comparison.
 */
import type { ContextUsage } from '../settings/context-usage';

const TOKENS_PER_CHARACTER = 0.25;
const ADVICE_IF_OVER = 'Shorten the draft or remove pills, attachments, or context.';
const OVER_LIMIT =
  'Over context window — shorten the draft or remove pills, attachments, or context.';

/**
 * Gives 999 as “999”, 1000 as “1.0k” and 100,000 as “100k”. For millions, Number drops trailing
 * zeros, so “2.00” becomes “2M”.
 */
export function formatTokenCount(count: number): string {
  if (count < 1000) return String(count);
  if (count >= 1_000_000) return `${Number((count / 1_000_000).toFixed(2))}M`;
  const thousands = count / 1000;
  return `${thousands >= 100 ? Math.round(thousands) : thousands.toFixed(1)}k`;
}

/**
 * Returns how full the model's context window is, and texts that describe this to the user. The draft is counted as
 * well. Returns null while the usage is unknown.
 */
export function describeContextUsage(usage: ContextUsage | null | undefined, draft: string) {
  // A missing estimate counts as a window of 0, which the next line treats as unknown. This also
  // prevents a division by zero.
  const windowSize = usage?.estimate?.context_window_tokens ?? 0;
  if (!usage || windowSize <= 0) return null;
  const used = (usage.estimate?.total_tokens ?? 0) + Math.ceil(draft.length * TOKENS_PER_CHARACTER);
  // Kept separately because the percentage is capped: 2000 and 2005 of 2000 tokens both show 100%,
  // but only the second is over.
  const isOver = used > windowSize;
  const percent = Math.min(100, Math.round((used / windowSize) * 100));
  const amount = `${formatTokenCount(used)} / ${formatTokenCount(windowSize)} tokens`;
  const summary = usage.compacted
    ? 'Older messages were just summarized to free up context.'
    : 'Older messages will be summarized automatically as you approach the limit.';
  const explanation = isOver ? OVER_LIMIT : summary;
  return {
    level: getLevel(isOver, percent),
    percent,
    text: `${percent}%`,
    title: isOver ? 'Over context window' : 'Context',
    amount,
    advice: isOver ? ADVICE_IF_OVER : 'Context is auto-compacted regularly',
    label: `Context: ${percent}% full\n${amount} including current draft\n${explanation}`,
  };
}

function getLevel(isOver: boolean, percent: number) {
  // Compares the rounded percentage, so 1792 of 2000 tokens (89.6%) is already critical.
  if (isOver || percent >= 90) return 'critical';
  return percent >= 70 ? 'warn' : 'normal';
}
