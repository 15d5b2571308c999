/*
 * Checks the notices against plain usage objects and the browser's two storages. Clearing
 * `sessionStorage` alone imitates a restart, while `localStorage` keeps the state.
 */
import { beforeEach, expect, it } from 'vitest';
import {
  nextCreditsNudgeState,
  readCreditsNudgeState,
  writeCreditsNudgeState,
} from './credits-nudge';
import { includedUsageRemainingPercent, usageLimitNudge } from './usage-limit';

beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
});

const usage = (weekly_used_percent: number, daily_used_percent: number, changes = {}) => ({
  stale: false,
  included_usage: { weekly_used_percent, daily_used_percent, ...changes },
});

// Equal usage of 92 % yields the weekly window, because it is listed first and the sort keeps the
// order of equal entries. Usage of 120 % leaves 0 % rather than -20 %, and 89.9 % is below the
// limit of 90 % but rounds to 10 % left.
it.each([
  [95, 97, 'daily', 3],
  [92, 92, 'weekly', 8],
  [120, 0, 'weekly', 0],
  [89.9, 10, null, 10],
])(
  'warns about the usage limit that is closest to being reached (weekly usage: %d %%, daily usage: %d %%)',
  (weekly, daily, window, left) => {
    expect(usageLimitNudge(usage(weekly, daily))?.window ?? null).toBe(window);
    expect(includedUsageRemainingPercent(usage(weekly, daily))).toBe(left);
  },
);

it('no usage limit warning appears if the usage data is outdated', () => {
  // 'soon' can't be parsed as a date, so there is no reset time, but the dismissal key still
  // contains the raw text.
  const notice = usageLimitNudge(usage(95, 0, { weekly_resets_at: 'soon' }));
  expect(notice).toMatchObject({ resetsAt: null, dismissalKey: 'weekly:soon' });
  expect(usageLimitNudge({ ...usage(95, 0), stale: true })).toBeNull();
  expect(includedUsageRemainingPercent(null)).toBeNull();
});

it('suggests connecting an AI provider after each start of the application until the user has closed the suggestion four times', () => {
  const restart = () => sessionStorage.clear();
  writeCreditsNudgeState('u', { status: 'eligible', dismissals: 0 });
  expect(readCreditsNudgeState('u')?.status).toBe('eligible');
  // Without its session mark, the stored 'eligible' is read as 'shown' with 0 dismissals, which
  // the first pass of the loop expects.
  restart();
  for (let dismissals = 1; dismissals <= 3; dismissals++) {
    const shown = readCreditsNudgeState('u');
    expect(shown).toEqual({ status: 'shown', dismissals: dismissals - 1 });
    if (shown) writeCreditsNudgeState('u', nextCreditsNudgeState(shown));
    expect(readCreditsNudgeState('u')).toEqual({ status: 'snoozed', dismissals });
    restart();
  }
  const last = nextCreditsNudgeState({ status: 'shown', dismissals: 3 });
  expect(last.status).toBe('dismissed');

  localStorage.setItem('vostrel.ai-credits-nudge.v', '{"status":"shown","dismissals":1.5}');
  expect(readCreditsNudgeState('v')).toBeNull();
});
