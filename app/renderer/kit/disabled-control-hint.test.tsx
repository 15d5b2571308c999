/*
 * Checks how a disabled control explains itself, both through the hint's wrapper and through
 * `Button` with its own `disabledReason`. The tests run on fake timers, because the hint waits
 * before it reacts to a resting mouse pointer. Focus shows the hint without that wait.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Button } from './button';
import { DisabledControlHint } from './disabled-control-hint';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const reason = 'Commit your changes first.';
/**
 * Without an argument the button is enabled and has no hint. `stableWrapper` keeps the wrapper in
 * both cases, which the first test relies on.
 */
const push = (disabledReason?: string) => (
  <DisabledControlHint reason={disabledReason} stableWrapper>
    <button type="button" disabled={disabledReason !== undefined}>
      Push
    </button>
  </DisabledControlHint>
);
const rest = (ms: number) => act(() => vi.advanceTimersByTime(ms));

it('the explanation of a disabled control appears and disappears without remounting the control', () => {
  const { rerender } = render(push());
  const button = screen.getByRole('button');
  const wrapper = button.parentElement;
  // An element without a `tabindex` attribute reports -1, so the wrapper is no tab stop while the
  // control is enabled.
  expect(wrapper?.tabIndex).toBe(-1);

  rerender(push(reason));
  expect(screen.getByRole('button')).toBe(button);
  // The description is found before the tooltip is opened, so assistive technology can read the
  // reason at any time.
  expect(screen.getByRole('button', { description: reason })).toBe(button);
  act(() => wrapper?.focus());
  expect(screen.getByRole('tooltip').textContent).toBe(reason);

  rerender(push());
  expect(screen.queryByRole('tooltip')).toBeNull();
  expect(screen.getByRole('button').parentElement).toBe(wrapper);
});

it('the reason why a control is disabled appears when a mouse pointer rests on it, but not on touch', () => {
  render(push(reason));
  const wrapper = screen.getByRole('group');

  fireEvent.pointerEnter(wrapper, { pointerType: 'mouse' });
  rest(300);
  // Leaving after 300 ms must cancel the pending hint. The total of 400 ms would otherwise be
  // enough, since 350 ms suffice below.
  fireEvent.pointerLeave(wrapper);
  rest(100);
  expect(screen.queryByRole('tooltip')).toBeNull();

  fireEvent.pointerEnter(wrapper, { pointerType: 'touch' });
  rest(400);
  expect(screen.queryByRole('tooltip')).toBeNull();

  fireEvent.pointerEnter(wrapper, { pointerType: 'mouse' });
  rest(350);
  screen.getByRole('tooltip');
  act(() => wrapper.focus());
  fireEvent.keyDown(wrapper, { key: 'Escape' });
  expect(screen.queryByRole('tooltip')).toBeNull();
});

it.each([reason, undefined])(
  'a focused button that becomes disabled (reason: %s) keeps the focus, but ignores clicks',
  (disabledReason) => {
    // One mock serves the click, the pointer press and the form's submission, so a single
    // assertion covers all three.
    const onAct = vi.fn();
    const publish = (disabled: boolean) => (
      <form onSubmit={onAct}>
        <Button
          type="submit"
          disabled={disabled}
          disabledReason={disabledReason}
          onClick={onAct}
          onPointerDown={onAct}
        >
          Publish
        </Button>
      </form>
    );
    const { rerender } = render(publish(false));
    const button = screen.getByRole('button');
    act(() => button.focus());
    rerender(publish(true));
    // With the `disabled` attribute, the button would lose the focus.
    expect(button.hasAttribute('disabled')).toBe(false);
    expect(button.getAttribute('aria-disabled')).toBe('true');
    // The button refers to a description only if there is a reason to describe.
    expect(button.getAttribute('aria-describedby') !== null).toBe(disabledReason !== undefined);
    fireEvent.pointerDown(button);
    fireEvent.click(button);
    expect(onAct).not.toHaveBeenCalled();
  },
);
