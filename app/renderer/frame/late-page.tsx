import { type ReactNode, useCallback, useDeferredValue, useLayoutEffect, useRef } from 'react';
import { AwaitedField } from '../kit/awaited-field';
import './late-page.css';

interface LatePageProps {
  session: string;
  /** Whether the next page's text field takes the keyboard by itself. */
  beginsWithText: boolean;
  /** Stands here until the first page of all is drawn. */
  placeholder: ReactNode;
  children: ReactNode;
}

/**
 * A page for each session. The one that was left stays in sight until the next one is drawn, piece by
 * piece: whatever else has changed with it shows at once, and nothing stands still. But it is under
 * glass: what is typed meanwhile is meant for the next one, which gets it.
 */
export function LatePage({ session, beginsWithText, placeholder, children }: LatePageProps) {
  const drawnSession = useDeferredValue(session, null);
  const drawn = useDeferredValue(children, null);
  const isDrawn = drawnSession === session;
  const page = useRef<HTMLDivElement>(null);
  const glass = useRef<HTMLInputElement>(null);
  /** Null until the user has clicked on the glass or typed. */
  const typed = useRef<string | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each session has a glass of its own
  useLayoutEffect(() => {
    const hasKeyboard = () => page.current?.contains(document.activeElement) ?? false;
    if (!isDrawn) {
      if (beginsWithText || hasKeyboard()) glass.current?.focus();
      // At each frame the browser would look through all that is inert for a place to put the caret.
      const selection = getSelection();
      if (page.current?.contains(selection?.anchorNode ?? null)) selection?.removeAllRanges();
    }
    // As if it were typed now, whichever editor is there.
    if (isDrawn && typed.current && hasKeyboard()) {
      document.execCommand('insertText', false, typed.current);
    }
    typed.current = null;
  }, [isDrawn, session]);

  return (
    <AwaitedField value={useCallback(() => typed.current !== null, [])}>
      <div ref={page} className="late-page" inert={!isDrawn} aria-hidden={!isDrawn}>
        {isDrawn ? children : (drawn ?? placeholder)}
      </div>
      {!isDrawn && (
        <input
          key={session}
          ref={glass}
          className="late-page__glass"
          aria-label="Next chat"
          autoComplete="off"
          onPointerDown={() => {
            typed.current ??= '';
          }}
          onChange={({ target }) => {
            typed.current = target.value;
          }}
        />
      )}
    </AwaitedField>
  );
}
