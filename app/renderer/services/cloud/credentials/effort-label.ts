const LABELS = new Map([
  ['none', 'Off'],
  ['enabled', 'On'],
  ['low', 'Low'],
  ['medium', 'Medium'],
  ['high', 'High'],
  ['xhigh', 'Extra high'],
  ['max', 'Max'],
]);

/** Returns the label for a model's reasoning effort, or null for a model without this setting. */
export const effortLabel = (effort?: string | null): string | null =>
  effort ? (LABELS.get(effort) ?? effort) : null;
