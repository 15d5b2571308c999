/*
 * Puts together the whole page of a pull request: header, notices, and tabs for the conversation,
 * the commits and the changed files. The activity is loaded once here and shared, so the counts on
 * the tabs, the commit list and each discussion show the same data. The draft of a comment is also
 * kept here, which lets the user begin it in one tab and finish it in another. Merging and adding
 * text to the chat are passed in by the caller.
 */
import { FileDiff, GitCommitHorizontal, MessagesSquare } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import {
  DiffStat,
  Icon,
  type IconGlyph,
  TabIndicator,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '../../../kit';
import { formatItemCount } from '../../../kit/format-count';
import type { PromptPassage } from '../../../screen-interfaces';
import { useStoredDraft } from '../../../services/kept-texts/use-stored-draft';
import type { PullRequestDetails, PullRequestPlace } from '../use-pull-request';
import { type PullRequestComment, usePullRequestActivity } from '../use-pull-request-activity';
import { PullRequestFilesChanged } from './changed-files';
import type { Commenter } from './comment-composer';
import { PullRequestCommitList } from './commit-list';
import { PullRequestDiscussion } from './discussion';
import { PullRequestMergeBox, type PullRequestMergeControl } from './merge-box';
import { PullRequestHeader } from './pull-request-header';
import './pull-request.css';

interface PullRequestDetailViewProps {
  place: PullRequestPlace;
  /** Null if the pull request isn't on GitHub. */
  githubUrl: string | null;
  /**
   * Required here, unlike in the header, so the caller can render this view only after the details
   * are loaded.
   */
  details: PullRequestDetails;
  /** The project's ID if the pull request is on Vostrel Git, so that users can comment on it here. Null otherwise. */
  activityProjectId: string | null;
  /** Shown above the tabs. */
  notices?: ReactNode;
  /** Buttons for steps that are necessary before the merge, such as committing changes. */
  actions?: ReactNode;
  merge: PullRequestMergeControl;
  commenter: Commenter | null;
  onAddSelectedTextPill?: (passage: PromptPassage) => void;
}

/**
 * These values link each tab to its content. A new one needs both a `ViewTab` and a `TabsContent`
 * with the same value.
 */
type View = 'conversation' | 'commits' | 'diff';

function ViewTab({
  value,
  icon,
  label,
  count,
}: {
  value: View;
  icon: IconGlyph;
  label: string;
  /**
   * Already formatted, because a count may stand for a list that was cut off. Without it, the tab
   * shows only its label.
   */
  count?: string;
}) {
  return (
    <TabsTrigger value={value}>
      <Icon icon={icon} size={14} />
      {label}
      <small>{count}</small>
    </TabsTrigger>
  );
}

/** Shows a pull request with its conversation, commits and changed files, and the button to merge it. */
export function PullRequestDetailView(props: PullRequestDetailViewProps) {
  const { place, details, notices, actions, merge, commenter, onAddSelectedTextPill } = props;
  const { number } = place;
  const discussion = usePullRequestActivity(props.activityProjectId, place, details.headSha);
  // `canComment` controls more than the comment field: the "Commits" tab, its content and the
  // compact discussions also depend on it.
  const { activity, canComment, postComment } = discussion;
  const [view, setView] = useState<View>('conversation');
  // The key joins the pull request and the conversation, so the same pull request has a separate
  // draft in another conversation.
  const [text, setText] = useStoredDraft('comment', `${place.url} ${place.conversationId}`);
  const draft = {
    text,
    set: setText,
    // Clears the draft only after a successful post, so that a failure doesn't lose the text. The
    // result is passed on because the discussion needs it to decide whether to close its reply
    // field.
    async post() {
      const isPosted = await postComment(text);
      if (isPosted) setText('');
      return isPosted;
    },
  };

  // Stays undefined if the caller can't receive text, and the discussion then leaves out its "Add
  // to chat" buttons.
  const addToChat =
    onAddSelectedTextPill &&
    (({ id, body }: PullRequestComment) => {
      const text = body.trim();
      // The `blockId` has the same form as the element ID that the discussion gives to the
      // comment's card, such as "pull-request-comment-7" for the comment 7. Both have to change
      // together to keep matching.
      const place = {
        messageId: `pull-request-${number}`,
        blockId: `pull-request-comment-${id}`,
      };
      // A comment that consists only of whitespace adds nothing to the chat.
      if (text) onAddSelectedTextPill({ text, ...place });
    });
  const discussionProps = { discussion, details, draft, commenter, onAddToChat: addToChat };
  // Goes below the commits and into the changed files. It waits for the end of loading, so those
  // tabs don't show the skeleton of the discussion in addition to their own content. Each place
  // where it is rendered keeps its own choice of the comment to reply to, but all of them edit the
  // same draft.
  const compactDiscussion = canComment && !discussion.isLoading && (
    <PullRequestDiscussion {...discussionProps} isCompact />
  );

  return (
    <div className="request">
      <PullRequestHeader
        {...{ number, details }}
        githubUrl={props.githubUrl}
        state={details.state}
        title={details.title}
      />
      {notices && <div className="request__notices">{notices}</div>}
      <Tabs value={view} onValueChange={(next) => setView(next as View)} className="request__views">
        <div className="request__tabs">
          <TabsList aria-label="Pull request views">
            <ViewTab
              value="conversation"
              icon={MessagesSquare}
              label="Conversation"
              count={
                activity?.comments.length
                  ? formatItemCount(activity.comments, activity.commentsHasMore)
                  : undefined
              }
            />
            {canComment && (
              <ViewTab
                value="commits"
                icon={GitCommitHorizontal}
                label="Commits"
                count={
                  activity ? formatItemCount(activity.commits, activity.commitsHasMore) : undefined
                }
              />
            )}
            <ViewTab
              value="diff"
              icon={FileDiff}
              label="Files changed"
              count={String(details.fileCount)}
            />
            <TabIndicator activeValue={view} />
          </TabsList>
          <DiffStat additions={details.additions} deletions={details.deletions} />
        </div>
        <TabsContent value="conversation">
          <PullRequestMergeBox {...{ number, details, actions, merge }} />
          <PullRequestDiscussion {...discussionProps} />
        </TabsContent>
        {canComment && (
          <TabsContent value="commits">
            <PullRequestCommitList discussion={discussion} />
            {compactDiscussion}
          </TabsContent>
        )}
        <TabsContent value="diff">
          <PullRequestFilesChanged
            place={place}
            headSha={details.headSha}
            fileCount={details.fileCount}
          >
            {compactDiscussion}
          </PullRequestFilesChanged>
        </TabsContent>
      </Tabs>
    </div>
  );
}
