import {
  type ReactNode,
  type RefObject,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { AwaitedField, type AwaitedText, joinAwaitedText } from '../kit/awaited-field';
import { LeftPage } from '../kit/left-page';
import { OPEN_SURFACE, SURFACE } from '../kit/open-surface';
import { beforeLeaving } from '../services/before-leaving';
import { beginDrawing } from '../services/session/page-drawing';
import './late-page.css';

/** Elements that use letters themselves. The last one is a web page in the side panel. */
const TAKES_LETTERS =
  'input, select, textarea, [contenteditable="true"], [role="combobox"], .browser-workspace__webview';

const isCharacter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey;

interface LatePageProps {
  session: string;
  /** Whether the next page's text field takes the keyboard by itself. */
  beginsWithText: boolean;
  /** Each new value moves the focus to the page's message field. */
  focusRequest?: number;
  /** Text that the user typed for the next page before it was requested. The page takes it. */
  typedBefore?: RefObject<AwaitedText | null>;
  /** Stands here for each page that is late, and until the first one is drawn that has something to load. */
  placeholder: ReactNode;
  /** Keeps what was written for this page when its user, or the window, leaves before it is drawn. */
  keepText?(text: string): void;
  children: ReactNode;
}

/**
 * A page for each session. The one that was left stays in sight until the next one is drawn, piece by
 * piece: whatever else has changed with it shows at once, and nothing stands still. But it is under
 * glass: what is typed meanwhile is meant for the next one, which gets it. If that takes longer, the
 * placeholder covers what belongs to the page before.
 */
export function LatePage({
  session,
  beginsWithText,
  focusRequest = 0,
  typedBefore,
  placeholder,
  keepText,
  children,
}: LatePageProps) {
  const drawnSession = useDeferredValue(session, null);
  const drawn = useDeferredValue(children, null);
  const isDrawn = drawnSession === session;
  const page = useRef<HTMLDivElement>(null);
  const glass = useRef<HTMLTextAreaElement>(null);
  /** Null until the user has clicked on the glass or typed. */
  const typed = useRef<AwaitedText | null>(null);
  const keyboard = useRef<'here' | 'elsewhere' | null>(null);
  const focusField = useRef<(() => void) | null>(null);
  const [awaitedField] = useState(() => ({
    read() {
      const text = typed.current;
      typed.current = null;
      return text;
    },
    keyboard: () => keyboard.current,
    onReturn(focus: () => void) {
      focusField.current = focus;
      return () => {
        focusField.current = null;
      };
    },
  }));

  const awaited = useRef({ session, keepText });
  const [keepTyped] = useState(() => () => {
    const text = typed.current ? joinAwaitedText(typed.current) : '';
    typed.current = null;
    if (glass.current) glass.current.value = '';
    if (text) awaited.current.keepText?.(text);
  });
  useEffect(() => {
    const stop = beforeLeaving(keepTyped);
    return () => {
      stop();
      keepTyped();
    };
  }, [keepTyped]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each session has a glass of its own
  useLayoutEffect(() => {
    const hadKeyboard = keyboard.current === 'here';
    // If the page that has just appeared has a message field, it has taken the text already.
    keepTyped();
    awaited.current = { session, keepText };
    keyboard.current = null;
    if (!isDrawn) {
      if (typedBefore?.current && glass.current) {
        typed.current = typedBefore.current;
        glass.current.value = typedBefore.current.rest;
        typedBefore.current = null;
      }
      const hasKeyboard = hadKeyboard || page.current?.contains(document.activeElement);
      // Whoever is in a dialog or a menu meanwhile goes on there.
      const isElsewhere = document.activeElement?.closest(OPEN_SURFACE);
      // In a window that has just opened nobody has turned to anything else.
      const isFirst = drawnSession === null && document.activeElement === document.body;
      if (hasKeyboard || isFirst || (beginsWithText && !isElsewhere)) glass.current?.focus();
      // Nothing of the page that was left can be quoted or copied any more.
      const selection = getSelection();
      if (page.current?.contains(selection?.anchorNode ?? null)) selection?.removeAllRanges();
      return;
    }
    // The glass is gone, and the page was drawn long ago: its user came back to it.
    if (hadKeyboard && document.activeElement === document.body) focusField.current?.();
  }, [isDrawn, session]);

  const [focusText] = useState(() => () => {
    if (glass.current) glass.current.focus();
    else focusField.current?.();
  });
  useLayoutEffect(() => {
    if (focusRequest === 0 || document.activeElement?.closest(OPEN_SURFACE)) return;
    focusText();
  }, [focusRequest, focusText]);

  // A click on a button or a text takes the focus from the message field, but users who then type still mean that field.
  useEffect(() => {
    const onKeyDown = (press: KeyboardEvent) => {
      if (!isCharacter(press) || press.defaultPrevented) return;
      const isUsed = (press.target as Element).closest(TAKES_LETTERS);
      if (!isUsed && !document.querySelector(OPEN_SURFACE)) focusText();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [focusText]);

  const isChange = !isDrawn && drawnSession !== null;
  useLayoutEffect(() => (isChange ? beginDrawing() : undefined), [isChange]);

  return (
    <AwaitedField value={awaitedField}>
      {/* Not inert: the browser would style all of the page anew at the very click. */}
      <div
        ref={page}
        className="late-page"
        aria-hidden={!isDrawn}
        onFocusCapture={(event) => {
          // A dialog of this page lies elsewhere, and keeps the keyboard.
          if (isDrawn || !event.currentTarget.contains(event.target)) return;
          event.stopPropagation();
          glass.current?.focus();
        }}
      >
        <LeftPage value={!isDrawn}>
          {isDrawn ? children : (drawn ?? (beginsWithText || placeholder))}
        </LeftPage>
      </div>
      {!isDrawn && drawn && (
        <div className="late-page__cover" inert>
          {placeholder}
        </div>
      )}
      {!isDrawn && (
        <textarea
          key={session}
          ref={glass}
          className="late-page__glass"
          aria-label="Next chat"
          autoComplete="off"
          onFocus={() => {
            keyboard.current = 'here';
          }}
          onBlur={({ relatedTarget }) => {
            if (relatedTarget && !relatedTarget.closest(SURFACE)) keyboard.current = 'elsewhere';
          }}
          onPointerDown={() => {
            typed.current ??= { sent: [], rest: '' };
          }}
          onChange={({ target }) => {
            typed.current = { sent: typed.current?.sent ?? [], rest: target.value };
          }}
          onKeyDown={(press) => {
            const { key, shiftKey, currentTarget: field } = press;
            if (key !== 'Enter' || shiftKey) return;
            press.preventDefault();
            if (!field.value.trim()) return;
            const { sent = [] } = typed.current ?? {};
            typed.current = { sent: [...sent, field.value], rest: '' };
            field.value = '';
          }}
        />
      )}
    </AwaitedField>
  );
}
