/*
 * Offers to quote selected text from a message, then lets the user comment on the quote.
 * `SelectionBubble` watches the document's selection and switches between an action step, with a
 * button that adds the quote, and an editor step. Both steps render through `Bubble`, which
 * handles position, errors and dismissal. The id of the added quote carries over to the editor
 * step, so that comment changes reach the right one.
 */
import { MessageSquareQuote } from 'lucide-react';
import { DismissableLayer } from 'radix-ui/internal';
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { type ChatSelection, readChatSelection } from '../conversation/pills/chat-selection';
import { shortenComment } from '../conversation/pills/composer-pills';
import type { SelectedTextPill } from '../conversation/pills/context-pill';
import { selectedTextPillFrom } from '../conversation/pills/selected-text-pill';
import { Button, classNames, Icon } from '../kit';
import { useLatest } from '../kit/use-latest';
import { SelectionCommentEditor } from './selection-comment-editor';
import { clearSelectionHighlight, showSelectionHighlight } from './selection-highlight';
import './selection-bubble.css';

export interface SelectionBubbleProps {
  /**
   * Goes into the quote, together with the selection.
   */
  messageId: string;
  /** A ref to the element that contains the message. */
  containerRef: RefObject<HTMLElement | null>;
  /**
   * Returns false if the quote wasn't added. The bubble then stays and shows an error. If the
   * callback is missing, no bubble is shown.
   */
  onAddSelectedTextPill?(pill: SelectedTextPill): boolean;
  /**
   * Returns false if the comment wasn't accepted.
   */
  onUpdateSelectedTextComment?(id: string, comment: string): boolean;
}

/**
 * In pixels, both between the bubble and the selection and between the bubble and the edges of the
 * window.
 */
const MARGIN = 8;
const NOT_ADDED =
  'This selection could not be added. Check the context limit or existing annotations.';
const NO_ROOM = 'This comment could not be added. Check the available context limit.';

const isTyping = (element: Element | null) =>
  element?.matches('input, textarea, [contenteditable]:not([contenteditable="false"])') ?? false;

/**
 * Centers the bubble above the selection and keeps it inside the window. A selection at left 10
 * with width 20 and a bubble 200 wide give 10 + 10 - 100 = -80, which is raised to 8.
 */
function placeAbove(bubble: HTMLElement, { left, top, width }: DOMRect): void {
  const box = bubble.getBoundingClientRect();
  // The lower bound is applied last, so a bubble larger than the window keeps its left or top edge
  // visible.
  const within = (start: number, length: number, room: number) =>
    Math.max(MARGIN, Math.min(start, room - length - MARGIN));
  const middle = left + width / 2 - box.width / 2;
  bubble.style.left = `${within(middle, box.width, window.innerWidth)}px`;
  bubble.style.top = `${within(top - MARGIN - box.height, box.height, window.innerHeight)}px`;
}

function Bubble({
  rect,
  error,
  className,
  onDismiss,
  onPressOutside,
  children,
}: {
  rect: DOMRect;
  error: string | null;
  className: string;
  /** Called when the user presses Escape. */
  onDismiss(): void;
  onPressOutside(): void;
  children: ReactNode;
}) {
  const bubble = useRef<HTMLDivElement>(null);
  // Has no dependency list on purpose: an error message changes the bubble's size, so it is
  // measured after each render. A layout effect does this before the browser paints, which avoids
  // a visible jump.
  useLayoutEffect(() => {
    if (bubble.current) placeAbove(bubble.current, rect);
  });
  return createPortal(
    <DismissableLayer.Root
      ref={bubble}
      role="group"
      aria-label="Annotate selected text"
      className={classNames('u-selection-bubble', className, error && 'has-error')}
      onFocusOutside={(event) => event.preventDefault()}
      onPointerDownOutside={(event) => {
        // Stops the layer from calling `onDismiss` as well, so a press outside can be treated
        // differently from Escape.
        event.preventDefault();
        onPressOutside();
      }}
      onDismiss={onDismiss}
    >
      <div className="u-selection-bubble__row">{children}</div>
      {error && (
        <p role="alert" className="u-selection-bubble__error">
          {error}
        </p>
      )}
    </DismissableLayer.Root>,
    document.body,
  );
}

function CommentBubble({
  selection,
  onSave,
  onClose,
}: {
  selection: ChatSelection;
  /**
   * Called when the user has changed the comment. Returns false if the comment is too long to be sent with the prompt.
   */
  onSave(comment: string): boolean;
  onClose(): void;
}) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [comment, setComment] = useState('');
  const [error, setError] = useState<string | null>(null);
  const { range } = selection;
  // Starts at the selection's position and is updated as the page scrolls.
  const [rect, setRect] = useState(selection.rect);

  // Marks the quoted text separately, because the browser's own selection may not stay visible
  // once the comment field has the focus.
  useEffect(() => {
    showSelectionHighlight(range);
    const follow = () => {
      const newBounds = range.getBoundingClientRect();
      // An empty rectangle, for example because the text has left the page, would move the bubble
      // to a corner. The last position is kept instead.
      if (newBounds.width > 0) setRect(newBounds);
    };
    // Scroll events of inner elements don't bubble, but the window receives them in the capture
    // phase.
    window.addEventListener('scroll', follow, { capture: true });
    return () => {
      window.removeEventListener('scroll', follow, { capture: true });
      clearSelectionHighlight();
    };
  }, [range]);

  useEffect(() => {
    let previouslyFocused: Element | null = null;
    // Focuses the comment field after a delay, because adding a quote can also move the focus elsewhere.
    const timer = window.setTimeout(() => {
      // Recorded when the timer fires, not on mount, so it is the element that has the focus after
      // other code has moved it.
      previouslyFocused = document.activeElement;
      field.current?.focus({ preventScroll: true });
    });
    return () => {
      window.clearTimeout(timer);
      // Returns the focus only if it fell back to the body. If the user has already focused
      // something else, it stays there.
      if (previouslyFocused instanceof HTMLElement && document.activeElement === document.body)
        previouslyFocused.focus();
    };
  }, []);

  // Saves each change immediately, because the user may send the prompt or leave the chat at any moment.
  const change = (text: string) => {
    // The field keeps the full text, while the shortened one is saved. A later change that is
    // accepted clears the error.
    setComment(text);
    setError(onSave(shortenComment(text)) ? null : NO_ROOM);
  };
  const close = () => {
    // Without this, the text would still be selected once the parent listens again, and the action
    // bubble could reappear for it.
    window.getSelection()?.removeAllRanges();
    onClose();
  };
  const finish = () => {
    // A press outside doesn't close the editor while the last change is unsaved. Escape calls
    // `close` directly and closes it anyway.
    if (!error) close();
  };
  return (
    <Bubble
      rect={rect}
      error={error}
      className="is-editor"
      onDismiss={close}
      onPressOutside={finish}
    >
      <SelectionCommentEditor
        textareaRef={field}
        comment={comment}
        setComment={change}
        invalid={error !== null}
        onFinish={finish}
      />
    </Bubble>
  );
}

function ActionBubble({
  selection,
  error,
  onAdd,
  onClose,
}: {
  selection: ChatSelection;
  error: string | null;
  onAdd(): void;
  onClose(): void;
}) {
  const button = useRef<HTMLButtonElement>(null);
  const latestOnClose = useLatest(onClose);
  useEffect(() => {
    // One abort removes all listeners that were added with these options.
    const listeners = new AbortController();
    const options = { signal: listeners.signal, capture: true };
    // The first call returns the current callback and the second one runs it, so the listeners
    // needn't be added again when `onClose` changes.
    const close = () => latestOnClose()();
    // This bubble closes on scroll instead of following the text, because its position is fixed to
    // the selection's original rectangle.
    window.addEventListener('scroll', close, options);
    window.addEventListener('resize', close, options);
    const enter = (event: KeyboardEvent) => {
      const { activeElement } = document;
      // The bubble is at the end of the body, so the Tab key might take many presses to reach it.
      // This sends the first one straight to the button, except with Shift or while the user is
      // typing in a field.
      if (event.key !== 'Tab' || event.shiftKey || isTyping(activeElement)) return;
      // Lets Tab move on normally once the button has the focus.
      if (activeElement === button.current) return;
      event.preventDefault();
      button.current?.focus({ preventScroll: true });
    };
    window.addEventListener('keydown', enter, options);
    return () => listeners.abort();
  }, [latestOnClose]);
  return (
    <Bubble
      rect={selection.rect}
      error={error}
      className="is-action"
      onDismiss={onClose}
      onPressOutside={onClose}
    >
      <Button
        ref={button}
        variant="ghost"
        size="sm"
        title="Add selected text to chat"
        // Keeps the text selected, because pressing the button would otherwise clear the selection.
        onMouseDown={(event) => event.preventDefault()}
        onClick={onAdd}
      >
        <Icon icon={MessageSquareQuote} size={14} />
        <span>
          Add <span className="visually-hidden">selected text </span>to chat
        </span>
      </Button>
    </Bubble>
  );
}

/**
 * The two steps of the bubble. `error` belongs to a refused quote, and `pillId` exists only once a
 * quote was added.
 */
type Shown =
  | { step: 'action'; selection: ChatSelection; error: string | null }
  | { step: 'editor'; selection: ChatSelection; pillId: string };

/**
 * When the user selects text in a message, offers to quote it in the next prompt. After that, the user can add a
 * comment to the quote.
 */
export function SelectionBubble({
  messageId,
  containerRef,
  onAddSelectedTextPill,
  onUpdateSelectedTextComment,
}: SelectionBubbleProps) {
  const [shown, setShown] = useState<Shown | null>(null);
  const isOffered = onAddSelectedTextPill !== undefined;
  const isEditing = shown?.step === 'editor';
  const hide = useCallback(() => setShown(null), []);

  useEffect(() => {
    // Stops watching while the editor is open, since focusing its field can change the selection,
    // which would replace the editor.
    if (!isOffered || isEditing) return;
    let frame = 0;
    const read = () => {
      const container = containerRef.current;
      // Keeps the bubble as it is while the focus is inside it. Otherwise, reaching the button by
      // keyboard could hide it.
      if (document.activeElement?.closest('.u-selection-bubble')) return;
      const selection = container && readChatSelection({ container });
      // A selection without an area, such as a mere cursor position, hides the bubble.
      const isVisible = selection && selection.rect.width > 0 && selection.rect.height > 0;
      setShown(isVisible ? { step: 'action', selection, error: null } : null);
    };
    const onChange = () => {
      // Dragging fires many events, so only the last one in a frame leads to a read.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(read);
    };
    document.addEventListener('selectionchange', onChange);
    return () => {
      cancelAnimationFrame(frame);
      document.removeEventListener('selectionchange', onChange);
    };
  }, [isOffered, isEditing, containerRef]);

  if (!shown || !onAddSelectedTextPill) return null;
  const { selection } = shown;
  if (shown.step === 'editor') {
    return (
      <CommentBubble
        selection={selection}
        onSave={(comment) => onUpdateSelectedTextComment?.(shown.pillId, comment) ?? false}
        onClose={hide}
      />
    );
  }
  return (
    <ActionBubble
      selection={selection}
      error={shown.error}
      onClose={hide}
      onAdd={() => {
        const pill = selectedTextPillFrom(selection, messageId);
        const isAdded = onAddSelectedTextPill(pill);
        // After a refusal, the same selection stays on offer, so the user can press the button
        // again once there is room.
        setShown(
          isAdded
            ? { step: 'editor', selection, pillId: pill.id }
            : { step: 'action', selection, error: NOT_ADDED },
        );
      }}
    />
  );
}
