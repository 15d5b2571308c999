/*
 * Renders the conversation of a pull request: its description, the comments, and one field for
 * writing a comment or a reply. The comments and the permission to write come from `discussion`,
 * while the text being written belongs to the caller and arrives as `draft`. Only the choice of
 * the comment being replied to and a focus counter are local state. That choice decides where the
 * field appears: inside the chosen comment's card, or below the last comment if none is chosen.
 * The compact form leaves out the description, so that the discussion can be placed beside other
 * content.
 */
import { useState } from 'react';
import { Badge, Button, ErrorBanner, PanelSkeleton } from '../../../kit';
import type { PullRequestDetails } from '../use-pull-request';
import type { Discussion, PullRequestComment } from '../use-pull-request-activity';
import { PullRequestCommentCard } from './comment-card';
import { type Commenter, PullRequestCommentComposer } from './comment-composer';
import { formatTimeAgo } from './format-time-ago';

/** The draft of a comment. All comment fields of the same pull request show the same draft. */
interface CommentDraft {
  text: string;
  set(text: string): void;
  /**
   * Resolves to whether the comment was posted. The discussion closes the reply field only on
   * true.
   */
  post(): Promise<boolean>;
}

interface DiscussionProps {
  discussion: Discussion;
  details: PullRequestDetails;
  draft: CommentDraft;
  commenter: Commenter | null;
  /** Absent if there is no chat that could receive the comment. */
  onAddToChat?: (comment: PullRequestComment) => void;
  /** Whether to hide the description of the pull request. */
  isCompact?: boolean;
}

const withMention = (draft: string, author: string) =>
  draft.trim() ? `${draft.trimEnd()}\n@${author} ` : `@${author} `;

/** Shows the comments on a pull request, and a field to write one. */
export function PullRequestDiscussion({
  discussion,
  details,
  draft,
  commenter,
  onAddToChat,
  isCompact = false,
}: DiscussionProps) {
  const { activity, canComment, isLoading, isPosting, isPosted, error, refresh } = discussion;
  // The comment whose card contains the field, or null if the field is at the bottom. As both
  // places depend on this one value, two fields never show at once in the same discussion.
  const [replyTo, setReplyTo] = useState<PullRequestComment['id'] | null>(null);
  const [focusRequest, setFocusRequest] = useState(0);
  const comments = activity?.comments ?? [];
  // Decides only whether the "Activity" heading appears in the full form. A pull request without
  // comments, error or permission to comment would otherwise end in a heading with nothing below
  // it.
  const isShown = isLoading || error !== null || comments.length > 0 || canComment;
  // After a failed post, the reply field stays open under its comment, so that the user can try
  // again in the same place.
  const post = async () => {
    const isPostedNow = await draft.post();
    if (isPostedNow) setReplyTo(null);
  };
  // Props shared by the reply field and the field at the bottom. The bottom one overrides
  // `focusRequest` with a constant 0, so clicks on "Reply" never change the value it receives.
  const composer = {
    draft: draft.text,
    isPosting,
    focusRequest,
    commenter,
    onChange: draft.set,
    onPost: () => void post(),
  };
  // The description card always gets this badge. A comment gets it if its author's name equals
  // that of the pull request's author.
  const author = <Badge>Author</Badge>;

  return (
    <section
      className="discussion"
      aria-label={isCompact ? 'Pull request discussion' : 'Pull request conversation'}
    >
      {isCompact ? (
        <h3 className="discussion__heading">
          Discussion
          <small>{comments.length}</small>
        </h3>
      ) : (
        <>
          <PullRequestCommentCard
            author={details.author}
            authorEmail={details.authorEmail}
            avatarUrl={details.avatarUrl}
            time="opened this pull request"
            badges={author}
            body={details.body || 'No PR description.'}
          />
          {isShown && <h3 className="discussion__heading">Activity</h3>}
        </>
      )}
      {isLoading && <PanelSkeleton label="Loading PR discussion" variant="text" count={3} />}
      {isPosted && <ErrorBanner tone="success" title="Comment posted." />}
      {error && (
        <ErrorBanner
          title={error}
          action={{ label: 'Retry activity', onClick: refresh, disabled: isPosting }}
        />
      )}
      {comments.map((comment) => (
        <PullRequestCommentCard
          key={comment.id}
          id={`pull-request-comment-${comment.id}`}
          author={comment.author}
          authorEmail={comment.authorEmail}
          avatarUrl={comment.avatarUrl}
          time={formatTimeAgo(comment.createdAt)}
          badges={
            <>
              {comment.createdAt &&
                comment.updatedAt &&
                comment.createdAt !== comment.updatedAt && <small>edited</small>}
              {comment.author === details.author && author}
            </>
          }
          body={comment.body}
        >
          {(canComment || onAddToChat) && (
            <footer className="comment-card__actions">
              {canComment && (
                <Button
                  variant="ghost"
                  size="xs"
                  onClick={() => {
                    // Adds to the shared draft instead of replacing it, so text that was begun in
                    // the bottom field moves along into the reply. A second click on "Reply" adds
                    // a second mention.
                    draft.set(withMention(draft.text, comment.author));
                    setReplyTo(comment.id);
                    // A counter and not a flag: a second click on the same comment leaves
                    // `replyTo` unchanged, but still gives the field a new number.
                    setFocusRequest(focusRequest + 1);
                  }}
                >
                  Reply
                </Button>
              )}
              {onAddToChat && (
                <Button variant="ghost" size="xs" onClick={() => onAddToChat(comment)}>
                  Add to chat
                </Button>
              )}
            </footer>
          )}
          {replyTo === comment.id && (
            <PullRequestCommentComposer
              {...composer}
              placeholder={`Reply to ${comment.author}`}
              actionLabel="Reply"
              onCancel={() => setReplyTo(null)}
            />
          )}
        </PullRequestCommentCard>
      ))}
      {activity?.commentsHasMore && (
        <ErrorBanner tone="info" title="Showing the first 50 comments." />
      )}
      {canComment && !isLoading && replyTo === null && (
        <PullRequestCommentComposer {...composer} focusRequest={0} />
      )}
    </section>
  );
}
