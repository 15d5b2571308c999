/*
 * Shows quoted passages behind one chip, with a popover that lists them and lets the user edit
 * comments or remove passages. At most one comment is edited at a time. Its unsaved text lives in
 * the `edit` state of the main component, and the editor only displays it and reports changes. A
 * save goes to the caller's callback, whose answer decides whether the editor closes or shows an
 * error.
 */
import { Pencil, TextQuote, X } from 'lucide-react';
import { useEffect, useId, useRef, useState } from 'react';
import type { SelectedTextPill } from '../conversation/pills/context-pill';
import { MAX_COMMENT_CHARS } from '../conversation/pills/selected-text-comment';
import {
  Button,
  Icon,
  Popover,
  PopoverAnchor,
  PopoverContent,
  PopoverTrigger,
  Textarea,
} from '../kit';
import { keepFieldFocusedOnDoubleClick } from '../kit/ignore-second-press';
import { useLatest } from '../kit/use-latest';
import { useHoverPopover } from './use-hover-popover';
import '../attachments/chips.css';
import './annotations.css';

export interface SelectedTextAnnotationsProps {
  annotations: readonly SelectedTextPill[];
  /**
   * Turns off editing and removal even if the callbacks are given.
   */
  readOnly?: boolean;
  /**
   * Called once for each passage, also when the user removes all of them.
   */
  onRemove?(id: string): void;
  /** Called when the user has changed a comment. Returns false if the comment exceeds the limit for context. */
  onUpdateComment?(id: string, comment: string): boolean;
}

/**
 * The comment being edited: the annotation's id, the text typed so far and the reason why the last
 * save was refused, if it was.
 */
interface CommentEdit {
  id: string;
  text: string;
  error: string | null;
}

/**
 * Shown after a refused save. The text below is shown when saving isn't possible at all.
 */
const NO_ROOM = 'This comment exceeds the available context limit.';
const UNAVAILABLE = 'Comment editing is unavailable right now.';

/**
 * Holds no text of its own, so that the parent can still save the text when it is unmounted.
 */
function CommentEditor({
  number,
  edit,
  canSave,
  onChange,
  onSave,
  onCancel,
}: {
  number: number;
  edit: CommentEdit;
  canSave: boolean;
  onChange(text: string): void;
  onSave(): void;
  onCancel(): void;
}) {
  const errorId = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  // A missing save callback takes precedence over an earlier error, because saving can't succeed
  // until the callback is back.
  const error = canSave ? edit.error : UNAVAILABLE;
  // Runs once, when the editor appears. The value returned by the helper serves as the effect's
  // cleanup.
  useEffect(() => {
    field.current?.focus();
    return keepFieldFocusedOnDoubleClick(field.current);
  }, []);
  return (
    <div className="text-annotation__editor">
      <Textarea
        ref={field}
        rows={2}
        maxLength={MAX_COMMENT_CHARS}
        placeholder="Add an optional comment…"
        aria-label={`Comment for annotation ${number}`}
        aria-invalid={error !== null}
        aria-describedby={error ? errorId : undefined}
        value={edit.text}
        onChange={(event) => onChange(event.target.value)}
      />
      {error && (
        <p id={errorId} role="alert" className="text-annotation__error">
          {error}
        </p>
      )}
      <div className="text-annotation__answers">
        <Button variant="outline" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button size="sm" disabled={!canSave} onClick={onSave}>
          Save
        </Button>
      </div>
    </div>
  );
}

/** Shows all quoted passages of a draft or prompt behind a single chip. */
export function SelectedTextAnnotations({
  annotations,
  readOnly = false,
  onRemove,
  onUpdateComment,
}: SelectedTextAnnotationsProps) {
  const [edit, setEdit] = useState<CommentEdit | null>(null);
  // Points to the edit button of the annotation being edited, because only that button receives
  // the ref. `endEdit` uses it to return the focus.
  const editButton = useRef<HTMLButtonElement>(null);
  const popover = useHoverPopover(edit !== null);
  // The buttons below depend on these two values, not on `readOnly`, so clearing them here is
  // enough to hide the buttons.
  const remove = readOnly ? undefined : onRemove;
  const update = readOnly ? undefined : onUpdateComment;
  // The cleanup below runs long after the render that created it. Reading through `latest` gives
  // it the current text and callback instead of those of the first render.
  const latest = useLatest({ edit, update });
  // Saves an unfinished comment when the component is unmounted, for example because the user has opened another chat.
  useEffect(
    () => () => {
      // The result is ignored, because there is no editor left to show an error.
      const { edit, update } = latest();
      if (edit) update?.(edit.id, edit.text);
    },
    [latest],
  );
  // Must come after the hooks, since the list can become empty between two renders.
  if (annotations.length === 0) return null;

  const noun = annotations.length === 1 ? 'annotation' : 'annotations';
  // Moves the focus before the editor disappears. Otherwise it would be lost with the text field,
  // and the ref would no longer be attached to the button.
  const endEdit = () => {
    editButton.current?.focus();
    setEdit(null);
  };
  // If the save is refused, the editor stays open with the typed text, so the user can shorten it
  // and try again.
  const save = ({ id, text }: CommentEdit) => {
    if (update?.(id, text)) endEdit();
    else setEdit({ id, text, error: NO_ROOM });
  };

  return (
    <Popover {...popover.root}>
      <PopoverAnchor asChild>
        <span className="u-prompt__chip" {...popover.hover}>
          <PopoverTrigger asChild>
            <button type="button" className="u-prompt__chip-main" onClick={popover.onTriggerClick}>
              <Icon icon={TextQuote} size={14} />
              <span>
                {annotations.length} <span className="visually-hidden">text </span>
                {noun}
              </span>
            </button>
          </PopoverTrigger>
          {remove && (
            <button
              type="button"
              className="u-prompt__chip-action"
              title="Remove all annotations"
              aria-label="Remove all text annotations"
              onClick={() => {
                for (const { id } of annotations) remove(id);
              }}
            >
              <Icon icon={X} size={12} />
            </button>
          )}
        </span>
      </PopoverAnchor>
      <PopoverContent
        {...popover.content}
        side="top"
        align="start"
        aria-label={`Text ${noun}`}
        className="text-annotations"
        onEscapeKeyDown={(event) => {
          // While a comment is being edited, Escape ends only the edit, and `preventDefault` keeps
          // the popover open. Without an edit, Escape closes the popover as usual.
          if (!edit) return;
          event.preventDefault();
          endEdit();
        }}
      >
        {annotations.map((annotation, index) => {
          const { id, text, comment, truncated, originalCharCount } = annotation;
          // The position in the list, so the numbers of later passages move up when one is
          // removed.
          const number = index + 1;
          const isEdited = edit?.id === id;
          return (
            <section key={id} className="text-annotation" aria-label={`Annotation ${number}`}>
              <header className="text-annotation__header">
                <span>{number}.</span> Selected text:
                {update && (
                  <Button
                    ref={isEdited ? editButton : undefined}
                    variant="ghost"
                    size="icon-xs"
                    className="icon-button"
                    title="Edit annotation"
                    aria-label={`Edit annotation ${number}`}
                    onClick={() => setEdit({ id, text: comment, error: null })}
                  >
                    <Icon icon={Pencil} size={14} />
                  </Button>
                )}
                {remove && (
                  <Button
                    variant="ghost"
                    size="icon-xs"
                    className="icon-button"
                    title="Remove annotation"
                    aria-label={`Remove annotation ${number}`}
                    onClick={() => {
                      // Ends the edit before the removal. If the edit remained and the component
                      // were then unmounted, the cleanup would save a comment for a removed
                      // annotation.
                      if (isEdited) setEdit(null);
                      remove(id);
                    }}
                  >
                    <Icon icon={X} size={14} />
                  </Button>
                )}
              </header>
              {truncated && (
                <p className="text-annotation__note">
                  Truncated from {originalCharCount} characters
                </p>
              )}
              <blockquote className="text-annotation__text">{text}</blockquote>
              {isEdited ? (
                <CommentEditor
                  number={number}
                  edit={edit}
                  canSave={update !== undefined}
                  onChange={(next) => setEdit({ id, text: next, error: null })}
                  onSave={() => save(edit)}
                  onCancel={endEdit}
                />
              ) : (
                comment && (
                  <p className="text-annotation__comment">
                    <span>User comment:</span> {comment}
                  </p>
                )
              )}
            </section>
          );
        })}
      </PopoverContent>
    </Popover>
  );
}
