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
const push = (disabledReason?: string) => (
  <DisabledControlHint reason={disabledReason} stableWrapper>
    <button type="button" disabled={disabledReason !== undefined}>
      Push
    </button>
  </DisabledControlHint>
);
const rest = (ms: number) => act(() => vi.advanceTimersByTime(ms));

it('keeps its control mounted while a reason comes and goes', () => {
  const { rerender } = render(push());
  const button = screen.getByRole('button');
  const wrapper = button.parentElement;
  expect(wrapper?.tabIndex).toBe(-1);

  rerender(push(reason));
  expect(screen.getByRole('button')).toBe(button);
  expect(screen.getByRole('button', { description: reason })).toBe(button);
  act(() => wrapper?.focus());
  expect(screen.getByRole('tooltip').textContent).toBe(reason);

  rerender(push());
  expect(screen.queryByRole('tooltip')).toBeNull();
  expect(screen.getByRole('button').parentElement).toBe(wrapper);
});

it('waits for a pointer that rests, and not for a finger', () => {
  render(push(reason));
  const wrapper = screen.getByRole('group');

  fireEvent.pointerEnter(wrapper, { pointerType: 'mouse' });
  rest(300);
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
  'keeps the focus on a button that gets disabled (reason: %s), and does nothing then',
  (disabledReason) => {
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
    // The browser takes the focus from one that has the attribute.
    expect(button.hasAttribute('disabled')).toBe(false);
    expect(button.getAttribute('aria-disabled')).toBe('true');
    expect(button.getAttribute('aria-describedby') !== null).toBe(disabledReason !== undefined);
    fireEvent.pointerDown(button);
    fireEvent.click(button);
    expect(onAct).not.toHaveBeenCalled();
  },
);
