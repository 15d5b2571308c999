/*
 * Checks how a banner's next layout follows from its previous one, and from which height a text
 * counts as wrapped.
 */
import { expect, it } from 'vitest';
import { chooseBannerTitleLayout, exceedsOneLine, unmeasuredTitle } from './banner-title-wrap';

it('a banner whose title has wrapped returns to the single-line layout only after the banner has become wider', () => {
  let measured = 0;
  const banner = (width: number, wraps: boolean, title = 'Behind main') => ({
    width,
    title,
    // Counts the measurements, because a title is measured only while no wrap width is known for
    // it.
    titleWraps: () => {
      measured += 1;
      return wraps;
    },
  });

  const wrapped = chooseBannerTitleLayout(unmeasuredTitle, banner(400, true));
  expect(wrapped.multiline).toBe(true);
  // 401 isn't more than 400 + 1, so the layout stays. A width of 0 returns the same object.
  expect(chooseBannerTitleLayout(wrapped, banner(401, false)).multiline).toBe(true);
  expect(chooseBannerTitleLayout(wrapped, banner(0, false))).toBe(wrapped);
  expect(measured).toBe(1);

  // 402 is more than 401, so the wrap width is cleared without measuring. Only the next call
  // measures, and finds that the title still wraps.
  const wider = chooseBannerTitleLayout(wrapped, banner(402, true));
  expect(wider.multiline).toBe(false);
  expect(measured).toBe(1);
  expect(chooseBannerTitleLayout(wider, banner(402, true)).multiline).toBe(true);

  // Another title discards the old wrap width, so it is measured at once.
  expect(chooseBannerTitleLayout(wrapped, banner(400, false, 'Up to date')).multiline).toBe(false);
});

// Without a numeric line height, the limit is 1.5 × 13 + 1 = 20.5, so 19.5 fits and 21 doesn't.
it.each([
  ['a text of one line', 20, { lineHeight: '20px', fontSize: '13px' }, false],
  ['a text of two lines', 40, { lineHeight: '20px', fontSize: '13px' }, true],
  ['a text without a numeric line height', 19.5, { lineHeight: 'normal', fontSize: '13px' }, false],
  ['a text without any numeric style', 21, { lineHeight: 'normal', fontSize: '' }, true],
])(
  'exceedsOneLine returns true only if a text takes more than one line: %s',
  (_name, height, style, wraps) => {
    expect(exceedsOneLine(height, style)).toBe(wraps);
  },
);
