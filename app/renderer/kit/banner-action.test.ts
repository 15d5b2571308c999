import { expect, it } from 'vitest';
import { type BannerAction, orderBannerActions } from './banner-action';

const action = (label: string, variant?: BannerAction['variant']): BannerAction => ({
  label,
  variant,
  onClick: () => {},
});

it("a banner's links precede its buttons if they share the title's line, and follow them otherwise", () => {
  const actions = {
    disclosure: action('details'),
    primary: action('retry', 'primary'),
    secondary: action('later', 'secondary'),
  };
  const labels = (multiline: boolean) =>
    orderBannerActions(actions, multiline).map(({ label }) => label);

  expect(labels(false)).toEqual(['details', 'retry', 'later']);
  expect(labels(true)).toEqual(['retry', 'later', 'details']);
});
