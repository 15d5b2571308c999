/*
 * Checks the display order of a banner's actions by comparing their labels.
 */
import { expect, it } from 'vitest';
import { type BannerAction, orderBannerActions } from './banner-action';

const action = (label: string, variant?: BannerAction['variant']): BannerAction => ({
  label,
  variant,
  onClick: () => {},
});

it('a banner puts its links before its buttons if both are on the title line, and after the buttons otherwise', () => {
  // The disclosure has no variant, so it counts as a link, while the other two are buttons and
  // keep their order among themselves.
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
