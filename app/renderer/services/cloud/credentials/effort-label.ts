const LABELS = new Map([
  ['none', 'Off'],
  ['enabled', 'On'],
  ['low', 'Low'],
  ['medium', 'Medium'],
  ['high', 'High'],
  ['xhigh', 'Extra high'],
  ['max', 'Max'],
]);

/** How hard a model thinks, as people read it; nothing for a model without the choice. */
export const effortLabel = (effort?: string | null): string | null =>
  effort ? (LABELS.get(effort) ?? effort) : null;
