/*
 * Renders a comment as a header button above a foldable area with the Markdown body and any
 * children. Collapsing only changes attributes: the content stays mounted, so state inside the
 * children survives, while `inert` keeps it out of reach of focus and clicks.
 */
import { ChevronDown } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { PersonAvatar } from '../../../identity/person-avatar';
import { Icon } from '../../../kit';
import { MarkdownContent } from '../../../transcript/markdown/markdown-content';

interface CommentCardProps {
  id?: string;
  author: string;
  authorEmail: string | null;
  avatarUrl: string | null;
  /**
   * Text that is ready to be shown; an empty string leaves the time out.
   */
  time: string;
  badges?: ReactNode;
  /** In Markdown. */
  body: string;
  /**
   * Placed below the body inside the foldable area, so it collapses together with the comment.
   */
  children?: ReactNode;
}

/** Removes HTML comments, which are only meant for programs. */
const withoutHiddenNotes = (body: string) => body.replace(/<!--[\s\S]*?-->/g, '').trim();

/** Shows a comment. A click on its author collapses it. */
export function PullRequestCommentCard(props: CommentCardProps) {
  const { id, author, authorEmail, avatarUrl, time, badges, body, children } = props;
  const [isExpanded, setIsExpanded] = useState(true);
  // Ties the button's `aria-controls` to the foldable area, with an ID that stays unique when many
  // cards are on the page.
  const bodyId = useId();
  return (
    <article id={id} className="comment-card">
      <button
        type="button"
        className="comment-card__author"
        aria-expanded={isExpanded}
        aria-controls={bodyId}
        onClick={() => setIsExpanded(!isExpanded)}
      >
        <PersonAvatar name={author} seed={authorEmail} src={avatarUrl} size="sm" />
        <b>{author}</b>
        {time && <small>{time}</small>}
        {badges}
        <Icon icon={ChevronDown} size={14} className="comment-card__chevron" />
      </button>
      <div
        id={bodyId}
        className="comment-card__fold"
        data-open={isExpanded}
        inert={!isExpanded}
        aria-hidden={!isExpanded || undefined}
      >
        <div>
          <MarkdownContent content={withoutHiddenNotes(body)} size="xs" />
          {children}
        </div>
      </div>
    </article>
  );
}
