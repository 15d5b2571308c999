import { useId, useState } from 'react';
import { Button, Popover, PopoverContent, PopoverTrigger } from '../../kit';
import { createChatShareTarget } from '../../projects/sharing/chat-share-target';
import { createProjectShareTarget } from '../../projects/sharing/project-share-target';
import { ShareDetails } from '../../projects/sharing/share-details';
import type { ShareTarget } from '../../projects/sharing/share-target';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';

/**
 * Returns what the button shares: the chat's project or, if it has none, the chat. Returns null if the user can't share
 * it, or if the window still shows another project.
 */
export function findShareTarget(
  conversation: Conversation | null,
  project: Project | null,
): ShareTarget | null {
  if (!conversation || conversation.access_role === 'collaborator') return null;
  if (!conversation.project_id) return createChatShareTarget(conversation);
  const isShown = project?.id === conversation.project_id && project.access_role !== 'member';
  return isShown ? createProjectShareTarget(project) : null;
}

function Details({ target, onMutated }: { target: ShareTarget; onMutated(): void }) {
  const headingId = useId();
  // The chat or project for which the popover was opened. It stays the same while the popover is open.
  const [opened] = useState(target);
  return <ShareDetails target={opened} headingId={headingId} onMutated={onMutated} />;
}

/** A button that lets the user share the open chat or its project. */
export function ShareButton({ target, onMutated }: { target: ShareTarget; onMutated(): void }) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="xs" aria-label="Share conversation" className="share-button">
          Share
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        sideOffset={14}
        collisionPadding={14}
        aria-label={target.heading}
        className="share-popover"
      >
        <Details target={target} onMutated={onMutated} />
      </PopoverContent>
    </Popover>
  );
}
