import { expect, it } from 'vitest';
import { type BannerAction, orderBannerActions } from './banner-action';

const action = (label: string, variant?: BannerAction['variant']): BannerAction => ({
  label,
  variant,
  onClick: () => {},
});

it('a banner’s links come before its buttons on the title’s line, and after them on a line of their own', () => {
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
