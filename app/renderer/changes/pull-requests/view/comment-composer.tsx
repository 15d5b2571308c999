/*
 * Renders a controlled form for a comment or a reply. The parent owns the draft: typing goes out
 * through `onChange`, and both the submit button and the keyboard shortcut end in `onPost`, which
 * takes no text. The form doesn't clear the draft itself, so the parent must do that after a
 * successful post.
 */
import { X } from 'lucide-react';
import { useEffect, useId, useRef } from 'react';
import { PersonAvatar } from '../../../identity/person-avatar';
import { Button, Icon, Textarea } from '../../../kit';
import { keepFieldFocusedOnDoubleClick } from '../../../kit/ignore-second-press';

/**
 * Limits what the user can type or paste, counted in UTF-16 units. A longer `draft` set by the
 * parent isn't cut.
 */
const LONGEST_COMMENT = 65_536;

/** The signed-in user. */
export interface Commenter {
  name: string;
  seed?: string;
  picture?: string;
}

interface CommentComposerProps {
  draft: string;
  isPosting: boolean;
  /** Each new value moves the focus to the field. */
  focusRequest: number;
  /**
   * If null, the form is shown without an avatar but works the same.
   */
  commenter: Commenter | null;
  placeholder?: string;
  actionLabel?: string;
  onChange(draft: string): void;
  onPost(): void;
  /** Closes the field. Only set for replies. */
  onCancel?: () => void;
}

export function PullRequestCommentComposer({
  draft,
  isPosting,
  focusRequest,
  commenter,
  placeholder = 'Leave a comment',
  actionLabel = 'Comment',
  onChange,
  onPost,
  onCancel,
}: CommentComposerProps) {
  const fieldId = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    const element = field.current;
    // Zero means that no focus was requested, so a newly shown form doesn't take the focus on its
    // own.
    if (focusRequest === 0 || !element) return;
    element.focus();
    // Puts the caret behind the existing draft, so that typing continues it.
    element.setSelectionRange(element.value.length, element.value.length);
    // The result is handed to React as the effect's cleanup, which runs before the next focus
    // request and on unmount.
    return keepFieldFocusedOnDoubleClick(element);
  }, [focusRequest]);
  return (
    <form
      className="comment-composer"
      data-inline={onCancel !== undefined}
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load a page.
        event.preventDefault();
        onPost();
      }}
    >
      {commenter && (
        <PersonAvatar
          name={commenter.name}
          seed={commenter.seed}
          src={commenter.picture}
          size="sm"
        />
      )}
      <label htmlFor={fieldId} className="visually-hidden">
        {placeholder}
      </label>
      <Textarea
        ref={field}
        id={fieldId}
        rows={2}
        maxLength={LONGEST_COMMENT}
        placeholder={placeholder}
        value={draft}
        disabled={isPosting}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={(press) => {
          // Only Enter with Cmd or Ctrl sends; Enter alone keeps adding a line.
          const isSent = press.key === 'Enter' && (press.metaKey || press.ctrlKey);
          // The shortcut bypasses the submit button, so its check for a blank draft is repeated
          // here. Posting needs no check, because the field is disabled meanwhile.
          if (!isSent || !draft.trim()) return;
          press.preventDefault();
          onPost();
        }}
      />
      <footer className="comment-composer__actions">
        {onCancel && (
          <Button
            variant="ghost"
            size="icon-sm"
            className="icon-button"
            aria-label="Cancel reply"
            onClick={onCancel}
          >
            <Icon icon={X} size={14} />
          </Button>
        )}
        <Button type="submit" variant="outline" size="sm" disabled={!draft.trim() || isPosting}>
          {isPosting ? 'Commenting…' : actionLabel}
        </Button>
      </footer>
    </form>
  );
}
