import {
  type ReactNode,
  type RefObject,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { getShortcutKey } from '../../shared/shortcut-key';
import { joinTypeAheadText, TypeAheadContext, type TypeAheadText } from '../kit/early-input';
import { LeftPage } from '../kit/left-page';
import { OPEN_SURFACE, SURFACE } from '../kit/open-surface';
import { onBeforePageUnload } from '../services/on-before-page-unload';
import { pauseRequestsWhilePageRenders } from '../services/session/page-rendering';
import './page-switcher.css';

/** Matches elements that handle typed letters themselves. The last selector matches web pages in the side panel. */
const TAKES_LETTERS =
  'input, select, textarea, [contenteditable="true"], [role="combobox"], .browser-workspace__webview';

/** Returns whether a key press would enter a character or paste something if a text field had the focus. */
const entersText = (press: KeyboardEvent) => {
  const { key, ctrlKey, metaKey, altKey } = press;
  if (altKey) return false;
  if (ctrlKey || metaKey) return getShortcutKey(press) === 'V';
  return key.length === 1 && key !== ' ';
};

interface ChatPageTransitionProps {
  chatSessionKey: string;
  focusesTextFieldOnOpen: boolean;
  /** Each new value moves the focus to the page's message field. */
  focusRequestNumber?: number;
  /** Text that the user typed before opening this page or returning to it. The page inserts it into its text field. */
  typeAheadText?: RefObject<TypeAheadText | null>;
  placeholder: ReactNode;
  storeTextTypedWhileLoading?(text: string): void;
  children: ReactNode;
}

/**
 * Shows a page for each chat session. While React renders the next page, the old one stays visible, and an invisible
 * text field collects what the user types, so that the next page can take it. If rendering takes long, a placeholder
 * covers the old page.
 */
export function ChatPageTransition({
  chatSessionKey,
  focusesTextFieldOnOpen,
  focusRequestNumber = 0,
  typeAheadText,
  placeholder,
  storeTextTypedWhileLoading,
  children,
}: ChatPageTransitionProps) {
  const drawnSession = useDeferredValue(chatSessionKey, null);
  const drawn = useDeferredValue(children, null);
  const isDrawn = drawnSession === chatSessionKey;
  const page = useRef<HTMLDivElement>(null);
  const typeAheadField = useRef<HTMLTextAreaElement>(null);
  const typed = useRef<TypeAheadText | null>(null);
  const keyboard = useRef<'here' | 'elsewhere' | null>(null);
  const focusField = useRef<(() => void) | null>(null);
  const showField = useRef<(() => void) | null>(null);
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
    onTypingWithoutField(show: () => void) {
      showField.current = show;
      return () => {
        showField.current = null;
      };
    },
    showAndFocusField(typedText = '') {
      if (typeAheadField.current) return typeAheadField.current.focus();
      if (typedText) typed.current = { submittedPrompts: [], unsubmittedText: typedText };
      showField.current?.();
      focusField.current?.();
    },
  }));

  const awaited = useRef({ chatSessionKey, keepText: storeTextTypedWhileLoading });
  const [keepTyped] = useState(() => () => {
    const text = typed.current ? joinTypeAheadText(typed.current) : '';
    typed.current = null;
    if (typeAheadField.current) typeAheadField.current.value = '';
    if (text) awaited.current.keepText?.(text);
  });
  useEffect(() => {
    const stop = onBeforePageUnload(keepTyped);
    return () => {
      stop();
      keepTyped();
    };
  }, [keepTyped]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when one of these values changes
  useLayoutEffect(() => {
    const hadKeyboard = keyboard.current === 'here';
    keepTyped();
    awaited.current = { chatSessionKey, keepText: storeTextTypedWhileLoading };
    keyboard.current = null;
    if (!isDrawn) {
      if (typeAheadText?.current && typeAheadField.current) {
        typed.current = typeAheadText.current;
        typeAheadField.current.value = typeAheadText.current.unsubmittedText;
        typeAheadText.current = null;
      }
      const hasKeyboard = hadKeyboard || page.current?.contains(document.activeElement);
      const isElsewhere = document.activeElement?.closest(OPEN_SURFACE);
      const isFirst = drawnSession === null && document.activeElement === document.body;
      if (hasKeyboard || isFirst || (focusesTextFieldOnOpen && !isElsewhere))
        typeAheadField.current?.focus();
      // Removes the selection in the old page, so that its text can't be quoted or copied any more.
      const selection = getSelection();
      if (page.current?.contains(selection?.anchorNode ?? null)) selection?.removeAllRanges();
      return;
    }
    // Focuses the message field when the user returns to a page that stayed mounted. A page focuses the field by itself
    // only when it is first mounted.
    if (hadKeyboard && document.activeElement === document.body) focusField.current?.();
  }, [isDrawn, chatSessionKey]);

  const [focusText] = useState(() => () => {
    if (typeAheadField.current) typeAheadField.current.focus();
    else focusField.current?.();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run on a new request
  useLayoutEffect(() => {
    if (focusRequestNumber === 0) return;
    const text = typeAheadText?.current;
    if (text) {
      typeAheadText.current = null;
      if (isDrawn) typed.current = text;
      else storeTextTypedWhileLoading?.(joinTypeAheadText(text));
    }
    if (!document.activeElement?.closest(OPEN_SURFACE)) focusText();
    if (isDrawn) keepTyped();
  }, [focusRequestNumber]);

  // Moves the focus back to the message field if the user types or pastes after clicking on a button or a text, or
  // while a question has replaced the field. The browser inserts the text after this event, so it ends up in the
  // message field.
  useEffect(() => {
    const onKeyDown = (press: KeyboardEvent) => {
      if (!entersText(press) || press.defaultPrevented) return;
      const isUsed = (press.target as Element).closest(TAKES_LETTERS);
      if (isUsed || document.querySelector(OPEN_SURFACE)) return;
      awaitedField.showAndFocusField();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [awaitedField]);

  const isChange = !isDrawn && drawnSession !== null;
  useLayoutEffect(() => (isChange ? pauseRequestsWhilePageRenders() : undefined), [isChange]);

  return (
    <TypeAheadContext value={awaitedField}>
      {/* Not `inert`, because the browser would then recalculate the whole page's styles during the user's click. */}
      <div
        ref={page}
        className="late-page"
        aria-hidden={!isDrawn}
        onFocusCapture={(event) => {
          // Ignores events that bubble from a portal, such as a dialog, because taking the focus from there would
          // disturb the user.
          if (isDrawn || !event.currentTarget.contains(event.target)) return;
          event.stopPropagation();
          typeAheadField.current?.focus();
        }}
      >
        <LeftPage value={!isDrawn}>
          {isDrawn ? children : (drawn ?? (focusesTextFieldOnOpen || placeholder))}
        </LeftPage>
      </div>
      {!isDrawn && drawn && (
        <div className="late-page__cover" inert>
          {placeholder}
        </div>
      )}
      {!isDrawn && (
        <textarea
          key={chatSessionKey}
          ref={typeAheadField}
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
            typed.current ??= { submittedPrompts: [], unsubmittedText: '' };
          }}
          onChange={({ target }) => {
            typed.current = {
              submittedPrompts: typed.current?.submittedPrompts ?? [],
              unsubmittedText: target.value,
            };
          }}
          onKeyDown={(press) => {
            const { key, shiftKey, currentTarget: field } = press;
            if (key !== 'Enter' || shiftKey) return;
            press.preventDefault();
            if (!field.value.trim()) return;
            const { submittedPrompts: sent = [] } = typed.current ?? {};
            typed.current = { submittedPrompts: [...sent, field.value], unsubmittedText: '' };
            field.value = '';
          }}
        />
      )}
    </TypeAheadContext>
  );
}
