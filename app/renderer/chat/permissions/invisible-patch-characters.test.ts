/*
 * Checks that carriage returns are revealed only when the line endings of a diff are mixed.
 */
import { expect, it } from 'vitest';
import { revealInvisibleCharactersInDiff } from './invisible-patch-characters';

it('shows carriage returns in a change only if its lines have different line endings', () => {
  const patch = (...lines: string[]) => ['--- a\n+++ a\n@@ -1,2 +1,2 @@', ...lines, ''].join('\n');
  const none = '\\ No newline at end of file';
  // ` c` has no carriage return, but the marker after it exempts it.
  expect(revealInvisibleCharactersInDiff(patch(' \r', '-a\r', '+b\r', ' c', none))).toBe(
    patch(' ', '-a', '+b', ' c', none),
  );
  expect(revealInvisibleCharactersInDiff(patch('-ls', '+ls\r'))).toBe(patch('-ls', '+ls⟨U+000D⟩'));
});
