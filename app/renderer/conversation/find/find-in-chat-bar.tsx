import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, Icon } from '../../kit';
import type { FindBarProps } from '../../regions';
import './find-in-chat-bar.css';
import { findTextRanges } from './find-text-ranges';
import {
  countOf,
  currentMatch,
  type Found,
  findAgain,
  findInRows,
  NOTHING_FOUND,
  rangesOf,
  stepFrom,
} from './found-matches';
import { clearHighlights, highlightMatches } from './highlight-matches';

const TYPING_PAUSE_MS = 120;
const TRANSCRIPT = '.chat-thread-scroll';

/** Rows come and go while the transcript is scrolled. */
const REDRAWN_PAUSE_MS = 100;

function find(text: string, viewport: FindBarProps['viewport']): Found {
  if (!text) return NOTHING_FOUND;
  if (viewport?.rows) return { text, rows: findInRows(viewport.rows, text), current: 0 };
  const transcript = document.querySelector(TRANSCRIPT);
  const ranges = transcript ? findTextRanges(transcript, text) : [];
  return { text, rows: [{ key: '', count: ranges.length, ranges }], current: 0 };
}

function countText(found: Found): string {
  if (!found.text) return '';
  const count = countOf(found);
  return count > 0 ? `${found.current + 1} / ${count}` : 'No matches';
}

function OpenFindBar({ onClose, viewport }: Omit<FindBarProps, 'isOpen'>) {
  const [typed, setTyped] = useState('');
  const [found, setFound] = useState(NOTHING_FOUND);
  const input = useRef<HTMLInputElement>(null);
  const direction = useRef<1 | -1>(1);
  /** The current match has not been shown yet; afterwards the user may scroll away from it. */
  const isSought = useRef(false);
  const text = typed.trim();
  const isNew = text !== found.text;

  useEffect(() => {
    const before = document.activeElement;
    const frame = requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.select();
    });
    return () => {
      cancelAnimationFrame(frame);
      clearHighlights();
      const isLost = document.activeElement === document.body;
      if (isLost && before instanceof HTMLElement) before.focus({ preventScroll: true });
    };
  }, []);

  useEffect(() => {
    if (!isNew) return;
    const timer = setTimeout(() => {
      isSought.current = true;
      direction.current = 1;
      setFound(find(text, viewport));
    }, TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text, isNew, viewport]);

  useEffect(() => {
    const rows = viewport?.rows;
    if (!rows || !found.text) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const findRowsAgain = () => {
      timer = undefined;
      setFound((before) =>
        findAgain(before, findInRows(rows, before.text, before), direction.current),
      );
    };
    const unsubscribe = rows.subscribe(() => {
      timer ??= setTimeout(findRowsAgain, REDRAWN_PAUSE_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [found.text, viewport]);

  useEffect(() => {
    const match = currentMatch(found);
    const isDrawn = match instanceof Range;
    highlightMatches(rangesOf(found), isDrawn ? match : null);
    if (!isSought.current) return;
    isSought.current = match !== null && !isDrawn;
    if (isDrawn) viewport?.revealRange(match);
    else if (match) viewport?.rows?.reveal(match.rowKey);
  }, [found, viewport]);

  const step = (by: 1 | -1) => {
    isSought.current = true;
    direction.current = by;
    setFound(stepFrom(isNew ? find(text, viewport) : found, by));
    input.current?.focus({ preventScroll: true });
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const inInput = event.target === input.current;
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

  const steps = { disabled: !text || (!isNew && countOf(found) === 0) };
  const button = { variant: 'ghost', size: 'icon-xs' } as const;
  return (
    // biome-ignore lint/a11y/useSemanticElements: what draws the tests does not know <search>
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

/** Finds words in what the chat page shows. */
export function FindInChatBar({ isOpen, ...bar }: FindBarProps) {
  return isOpen ? <OpenFindBar {...bar} /> : null;
}
