/*
 * Removes buttons one by one from a container that uses the hook, and checks that the composer is
 * focused only when the removed button had the focus.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { useRef } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { useFocusComposerWhenFocusedControlDisappears } from './use-focus-composer-after-removal';

afterEach(cleanup);

const focusComposer = vi.fn();

function Controls({ notices }: { notices: string[] }) {
  const controls = useRef<HTMLDivElement>(null);
  const focusAfterPress = useFocusComposerWhenFocusedControlDisappears(controls, focusComposer);
  return (
    <div ref={controls} {...focusAfterPress}>
      {notices.map((notice) => (
        <button key={notice} type="button">
          {notice}
        </button>
      ))}
    </div>
  );
}

it('focuses the composer when a notice disappears, but only if the notice had the focus', async () => {
  const { rerender } = render(<Controls notices={['Full disk', 'Old git', 'No host']} />);
  act(() => screen.getByRole('button', { name: 'Old git' }).focus());
  // The key keeps the "Old git" button the same DOM element, so it retains the focus. The async
  // `act` lets the mutation observer's callback run before the expectation.
  await act(async () => rerender(<Controls notices={['Old git', 'No host']} />));
  expect(focusComposer).not.toHaveBeenCalled();
  await act(async () => rerender(<Controls notices={['No host']} />));
  expect(focusComposer).toHaveBeenCalledOnce();
  // The focused button is already gone and forgotten, so removing the last notice must leave the
  // count at one.
  await act(async () => rerender(<Controls notices={[]} />));
  expect(focusComposer).toHaveBeenCalledOnce();
});
