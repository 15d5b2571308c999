/*
 * Shows the search bar of a chat and connects its field, keys and buttons to `useSearchMatches`,
 * which gets the trimmed text and returns the matches to count. Keys and buttons both move through
 * `step`. The open bar is a component of its own that is mounted only while open, so closing it
 * discards the typed text and runs the cleanup that removes the highlights and restores the focus.
 */
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, Icon } from '../../kit';
import type { FindBarProps } from './find-viewport';
import './find-in-chat-bar.css';
import { type ChatLoadingStatus, countMatches, type SearchResult } from './found-matches';
import { clearHighlights } from './highlight-matches';
import { useSearchMatches } from './use-matches';

const WITHOUT_MATCHES: Record<ChatLoadingStatus, string> = {
  'under way': 'Searching…',
  done: 'No matches',
  failed: 'Search incomplete',
};

/**
 * `current` counts from 0, so 2 of 3 matches reads "3 / 3". After a failed load it reads "3 / 3+",
 * because the part that wasn't loaded may contain more.
 */
function countText(result: SearchResult): string {
  if (!result.text) return '';
  const count = countMatches(result);
  if (count === 0) return WITHOUT_MATCHES[result.reading];
  return `${result.current + 1} / ${count}${result.reading === 'failed' ? '+' : ''}`;
}

function OpenFindBar({ focusRequestKey, onClose, viewport }: Omit<FindBarProps, 'isOpen'>) {
  const [typed, setTyped] = useState('');
  const input = useRef<HTMLInputElement>(null);
  const text = typed.trim();
  const { found, isNew, stepBy } = useSearchMatches(text, viewport);

  useEffect(() => {
    // Read before the animation frame below moves the focus into the field, so this is still the
    // element that the user came from.
    const before = document.activeElement;
    return () => {
      clearHighlights();
      // Removing the focused field leaves the focus on the body. If the user has already moved it
      // elsewhere, it stays there.
      const isLost = document.activeElement === document.body;
      if (isLost && before instanceof HTMLElement) before.focus({ preventScroll: true });
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must run again on each request
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.select();
    });
    return () => cancelAnimationFrame(frame);
  }, [focusRequestKey]);

  const step = (direction: 1 | -1) => {
    stepBy(direction);
    input.current?.focus({ preventScroll: true });
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const inInput = event.target === input.current;
    // Enter counts only in the field. On a focused button it must keep its default action, which
    // is to click that button.
    const actions: Record<string, (() => void) | false> = {
      Escape: onClose,
      ArrowDown: () => step(1),
      ArrowUp: () => step(-1),
      Enter: inInput && (() => step(event.shiftKey ? -1 : 1)),
    };
    const action = actions[event.key];
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  };

  // A count of 0 doesn't disable the buttons while `isNew` is true.
  const steps = { disabled: !text || (!isNew && countMatches(found) === 0) };
  const button = { variant: 'ghost', size: 'icon-xs' } as const;
  return (
    // biome-ignore lint/a11y/useSemanticElements: jsdom, which runs the tests, doesn't support `<search>`
    <div className="chat-find-bar" role="search" aria-label="Find in chat" onKeyDown={onKeyDown}>
      <Icon icon={Search} />
      <input
        ref={input}
        type="text"
        value={typed}
        placeholder="Find in chat"
        aria-label="Find in chat"
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => setTyped(event.target.value)}
      />
      <span className="chat-find-bar__count" role="status" aria-live="polite">
        {countText(found)}
      </span>
      <Button
        {...button}
        {...steps}
        aria-label="Previous match"
        title="Previous match (Shift+Enter)"
        onClick={() => step(-1)}
      >
        <Icon icon={ChevronUp} />
      </Button>
      <Button
        {...button}
        {...steps}
        aria-label="Next match"
        title="Next match (Enter)"
        onClick={() => step(1)}
      >
        <Icon icon={ChevronDown} />
      </Button>
      <Button {...button} aria-label="Close find bar" title="Close (Esc)" onClick={onClose}>
        <Icon icon={X} />
      </Button>
    </div>
  );
}

/** A bar that searches the chat for a text. */
export function FindInChatBar({ isOpen, ...bar }: FindBarProps) {
  return isOpen ? <OpenFindBar {...bar} /> : null;
}
