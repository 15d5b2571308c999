/*
 * Renders the rich editor beside a component that moves the fake clock forward during rendering.
 * Timers that the editor starts while rendering can thus become due before it is mounted, and they
 * must not destroy it or lose its text.
 */
import { createRef } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { PromptField } from './prompt-field';
import { RichPromptEditor } from './rich-prompt-editor';

/** Simulates a component that takes a second to render, and runs the timers that become due in this time. */
function SlowComponent() {
  vi.advanceTimersByTime(1000);
  return null;
}

it('the prompt editor shows the initial text if a slow component delays the first rendering', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const failed = vi.fn();
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page, { onUncaughtError: failed });
  onTestFinished(() => {
    root.unmount();
    vi.useRealTimers();
  });
  const field = createRef<PromptField>();
  const ignore = () => {};
  const content = (
    <>
      <RichPromptEditor
        ref={field}
        defaultText="Begun"
        autoFocus={false}
        disabled={false}
        canSubmit
        sendBlocked={false}
        placeholder=""
        onChange={ignore}
        onBlankChange={ignore}
        onKeyDown={ignore}
        onPaste={ignore}
      />
      <SlowComponent />
    </>
  );
  // React renders siblings in order, so the editor already exists when `SlowComponent` advances
  // the clock, but its effects haven't run yet.
  flushSync(() => root.render(content));
  // Runs timers that are due after mounting. The two seconds in total stay below
  // `LONGEST_DRAWING_MS`.
  vi.advanceTimersByTime(1000);
  expect(failed).not.toHaveBeenCalled();
  expect(page.textContent).toBe('Begun');
});
