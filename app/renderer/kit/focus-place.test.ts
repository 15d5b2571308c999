/*
 * Checks where the focus goes when its former element is gone.
 */
import { expect, it } from 'vitest';
import { createFocusRestorePoint, returnFocusTo } from './focus-place';

it('returnFocusTo focuses the surrounding section if the button that had the focus was removed', () => {
  document.body.innerHTML = `
    <button>Resize</button>
    <section tabindex="-1"><p>No chats</p><button>Restore</button></section>
    <button>Help</button>`;
  const page = document.querySelector('section');
  const restore = page?.querySelector('button');
  const place = createFocusRestorePoint(restore);
  // The restore point already holds the section as the button's parent. The section has no other
  // focusable child, so it gets the focus itself before the outer buttons are tried.
  restore?.remove();
  if (place) returnFocusTo(place);
  expect(document.activeElement).toBe(page);
});
