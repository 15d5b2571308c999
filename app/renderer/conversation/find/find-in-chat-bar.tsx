import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, Icon } from '../../kit';
import type { FindBarProps } from '../../regions';
import './find-in-chat-bar.css';
import { findTextRanges } from './find-text-ranges';
import { clearHighlights, highlightMatches } from './highlight-matches';

const TYPING_PAUSE_MS = 120;
const TRANSCRIPT = '.chat-thread-scroll';

interface Found {
  text: string;
  matches: Range[];
  current: number;
}

function find(text: string): Found {
  const transcript = text ? document.querySelector(TRANSCRIPT) : null;
  return { text, matches: transcript ? findTextRanges(transcript, text) : [], current: 0 };
}

function countText({ text, matches, current }: Found): string {
  if (!text) return '';
  return matches.length > 0 ? `${current + 1} / ${matches.length}` : 'No matches';
}

function OpenFindBar({ onClose, viewport }: Omit<FindBarProps, 'isOpen'>) {
  const [typed, setTyped] = useState('');
  const [found, setFound] = useState<Found>({ text: '', matches: [], current: 0 });
  const input = useRef<HTMLInputElement>(null);
  const text = typed.trim();
  const isNew = text !== found.text;

  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.select();
    });
    return () => {
      cancelAnimationFrame(frame);
      clearHighlights();
    };
  }, []);

  useEffect(() => {
    if (!isNew) return;
    const timer = setTimeout(() => setFound(find(text)), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text, isNew]);

  useEffect(() => {
    highlightMatches(found.matches, found.current);
    const match = found.matches[found.current];
    if (match) viewport?.revealRange(match);
  }, [found, viewport]);

  const step = (by: 1 | -1) => {
    const latest = isNew ? find(text) : found;
    const count = latest.matches.length;
    setFound({ ...latest, current: count > 0 ? (latest.current + by + count) % count : 0 });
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

  const steps = { disabled: !text || (!isNew && found.matches.length === 0) };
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
