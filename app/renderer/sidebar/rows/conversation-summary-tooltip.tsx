/*
 * Wraps a chat's row in a tooltip with title, project, status and last activity. The same chat
 * data is turned into two forms: the visible preview, and one line of text for screen readers.
 * Both use `chatStatusIcon` and `activityLine`, so a change to either helper reaches both.
 */
import { Folder, LoaderCircle, MessageSquare } from 'lucide-react';
import type { ReactElement } from 'react';
import { chatStatusIcon } from '../../identity/chat-status-icon';
import { formatAgeShort } from '../../identity/format-age';
import { Icon, Tooltip, TooltipContent, TooltipTrigger } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/**
 * Counts from the last message, or from the last update if there is no message time. An empty age
 * gives an empty string, which both callers leave out.
 */
function activityLine({ last_message_at, updated_at }: Conversation): string {
  const age = formatAgeShort(last_message_at ?? updated_at);
  if (!age) return '';
  return age === 'now' ? 'Active now' : `Active ${age} ago`;
}

interface Summary {
  conversation: Conversation;
  isBusy: boolean;
  projectName: string | null;
  /**
   * Called only from the button, which exists only for chats with a pull request or git data.
   */
  onOpenChanges(conversation: Conversation): void;
}

/** The details of a chat that the tooltip shows. */
function ChatHoverPreview({ conversation, isBusy, projectName, onOpenChanges }: Summary) {
  // The metadata can be missing. The empty object then leaves both values undefined, and the
  // status becomes plain text instead of a button.
  const { pull_request, git } = conversation.metadata ?? {};
  const status = chatStatusIcon(conversation, isBusy);
  const activity = activityLine(conversation);
  // Built once, because either the button or the plain text contains it. The spinning depends on
  // `isBusy` alone, not on which icon the status has.
  const state = (
    <>
      <Icon
        icon={status.icon ?? LoaderCircle}
        size={14}
        className={isBusy ? 'is-spinning' : undefined}
      />
      {status.label}
    </>
  );
  return (
    <div className="chat-hover-preview">
      <b dir="auto">{conversation.title || 'New chat'}</b>
      <span>
        <Icon icon={projectName ? Folder : MessageSquare} size={14} />
        {projectName ?? 'Personal chat'}
      </span>
      {pull_request || git ? (
        <button
          type="button"
          title="Open in Changes"
          aria-label={pull_request ? 'Open pull request in Changes' : 'Open git context in Changes'}
          onClick={() => onOpenChanges(conversation)}
        >
          {state}
        </button>
      ) : (
        <span>{state}</span>
      )}
      {activity && <span>{activity}</span>}
    </div>
  );
}

/**
 * Joins the parts that aren't empty, so a personal chat without a known activity time gives
 * 'Personal chat, ' and the status label, with no comma at the end. The chat's title isn't
 * included.
 */
const summaryText = ({ conversation, isBusy, projectName }: Summary): string =>
  [
    projectName ?? 'Personal chat',
    chatStatusIcon(conversation, isBusy).label,
    activityLine(conversation),
  ]
    .filter(Boolean)
    .join(', ');

/** Shows a tooltip next to a chat's row with details that don't fit into the row. */
export function ConversationSummaryTooltip({
  children,
  ...summary
}: Summary & { children: ReactElement }) {
  // The content accepts pointer events because it contains a button that the user must be able to
  // reach and click.
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent
        side="right"
        align="start"
        sideOffset={10}
        collisionPadding={8}
        data-testid="sidebar-conversation-summary"
        className="chat-hover"
        style={{ pointerEvents: 'auto' }}
        // The tooltip's text for screen readers. It leaves out the button in the tooltip, because they would announce
        // that twice.
        aria-label={summaryText(summary)}
      >
        <ChatHoverPreview {...summary} />
      </TooltipContent>
    </Tooltip>
  );
}
