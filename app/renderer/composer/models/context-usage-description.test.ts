/*
 * Checks the token formatter on both sides of its unit and rounding limits, and the usage
 * description for a window of 2000 tokens, from nearly empty to overfull.
 */
import { expect, it } from 'vitest';
import type { ContextUsage } from '../settings/context-usage';
import { describeContextUsage, formatTokenCount } from './context-usage-description';

it.each([
  [999, '999'],
  [1000, '1.0k'],
  [99_949, '99.9k'],
  [100_000, '100k'],
  [1_500_000, '1.5M'],
  [2_000_000, '2M'],
])('formats %s tokens as %s', (count, text) => expect(formatTokenCount(count)).toBe(text));

// The draft of 40 characters adds 10 tokens. So 1400 becomes 1410 of 2000, which is 70.5% and
// rounds to 71%, while 1995 becomes 2005 and is over the limit.
it.each([
  [0, 'normal', '1%', 'summarized automatically'],
  [1400, 'warn', '71%', '1.4k / 2.0k tokens including'],
  [1800, 'critical', '91%', 'summarized automatically'],
  [1995, 'critical', '100%', 'Over context window — shorten the draft'],
])(
  'describes the context usage of a draft in a chat that already uses %s tokens',
  (total_tokens, level, text, label) => {
    const usage = {
      estimate: { total_tokens, context_window_tokens: 2000 },
    } as unknown as ContextUsage;
    const fill = describeContextUsage(usage, 'x'.repeat(40));
    expect(fill).toMatchObject({ level, text });
    expect(fill?.label).toContain(label);
  },
);

it("describeContextUsage returns null if the size of the model's context window is unknown", () => {
  expect(describeContextUsage(null, 'text')).toBeNull();
});
