import type { MessageUnit } from '../../runtime-link';

const text = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * Returns the text of the assistant's answer without its steps, for search and for the history that later turns
 * receive.
 */
export function answerText(units: MessageUnit[]): string {
  const blocks = units
    .filter((unit) => unit.type === 'timeline_block' && unit.data.scope === 'final')
    .filter((unit) => unit.data.kind === 'markdown' || unit.data.kind === 'summary')
    .sort((a, b) => Number(a.data.order) - Number(b.data.order))
    .map((unit) => text((unit.data.data as { content?: unknown } | undefined)?.content));
  const plain = units
    .filter((unit) => unit.type === 'text' || unit.type === 'markdown')
    .map((unit) => text(unit.data.text) || text(unit.data.content));
  return [plain.join(''), ...blocks].filter((part) => part.trim() !== '').join('\n\n');
}
