import { Folder, LoaderCircle, MessageSquare } from 'lucide-react';
import type { ReactElement } from 'react';
import { formatAgeShort } from '../../identity/short-age';
import { Icon, Tooltip, TooltipContent, TooltipTrigger } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { chatStatusIcon } from './chat-status-icon';

function activityLine({ last_message_at, updated_at }: Conversation): string {
  const age = formatAgeShort(last_message_at ?? updated_at);
  if (!age) return '';
  return age === 'now' ? 'Active now' : `Active ${age} ago`;
}

interface Summary {
  conversation: Conversation;
  isBusy: boolean;
  projectName: string | null;
}

function ChatHoverPreview({ conversation, isBusy, projectName }: Summary) {
  const status = chatStatusIcon(conversation, isBusy);
  const activity = activityLine(conversation);
  return (
    <div className="chat-hover-preview">
      <b>{conversation.title || 'New chat'}</b>
      <span>
        <Icon icon={projectName ? Folder : MessageSquare} size={14} />
        {projectName ?? 'Personal chat'}
      </span>
      <span>
        <Icon
          icon={status.icon ?? LoaderCircle}
          size={14}
          className={isBusy ? 'is-spinning' : undefined}
        />
        {status.label}
      </span>
      {activity && <span>{activity}</span>}
    </div>
  );
}

/** Tells beside a chat's row what the row has no room for. */
export function ConversationSummaryTooltip({
  children,
  ...summary
}: Summary & { children: ReactElement }) {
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
      >
        <ChatHoverPreview {...summary} />
      </TooltipContent>
    </Tooltip>
  );
}
