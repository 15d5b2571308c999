/*
 * Checks that a repeated revision is granted once, and when a released one may be claimed again.
 */
import { expect, it } from 'vitest';
import { PreviewRevisionClaims } from './preview-revision-claims';

it('a request to show the browser is carried out again only if the first attempt has failed', () => {
  const claims = new PreviewRevisionClaims();
  const claim = (revision: number | undefined) => claims.claim('w', 'browser', revision);
  // A missing revision and 0 are no requests. After 3 is granted, its repetition and the older 2
  // are refused.
  expect([claim(undefined), claim(0), claim(3), claim(3), claim(2)]).toEqual([
    false,
    false,
    true,
    false,
    false,
  ]);
  // Has no effect, because 3 is the revision claimed last.
  claims.release('w', 'browser', 2);
  expect(claim(3)).toBe(false);
  claims.release('w', 'browser', 3);
  expect(claim(3)).toBe(true);
  expect(claims.claim('other', 'browser', 1)).toBe(true);
});

it('a preview that couldn’t be opened is only opened again after its server has changed', () => {
  const claims = new PreviewRevisionClaims();
  const tries = [
    [5, 't1'],
    [5, 't1'],
    [5, 't2'],
    [5, 't3'],
    [6, 't3'],
  ] as const;
  // Each granted attempt is released as failed. The second repeats 't1', the fourth exceeds two
  // attempts for revision 5, and revision 6 starts counting afresh.
  const granted = tries.map(([revision, update]) => {
    const isGranted = claims.claimPreview('w', revision, update);
    if (isGranted) claims.release('w', 'preview', revision);
    return isGranted;
  });
  expect(granted).toEqual([true, false, true, false, true]);
});
