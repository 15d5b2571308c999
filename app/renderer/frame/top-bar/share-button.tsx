import { useId, useState } from 'react';
import { Button, Popover, PopoverContent, PopoverTrigger } from '../../kit';
import { ShareDetails } from '../../projects/sharing/share-details';
import { sharedConversation } from '../../projects/sharing/shared-conversation';
import { sharedProject } from '../../projects/sharing/shared-project';
import type { SharedThing } from '../../projects/sharing/shared-thing';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';

/**
 * What is shared with a chat: its whole project, where it has one. The window may still show another
 * project than the chat's own.
 */
export function sharedWith(
  conversation: Conversation | null,
  project: Project | null,
): SharedThing | null {
  if (!conversation || conversation.access_role === 'collaborator') return null;
  if (!conversation.project_id) return sharedConversation(conversation);
  const isShown = project?.id === conversation.project_id && project.access_role !== 'member';
  return isShown ? sharedProject(project) : null;
}

function Details({ thing, onMutated }: { thing: SharedThing; onMutated(): void }) {
  const headingId = useId();
  // It goes on with what it was opened for, whatever becomes of the record meanwhile.
  const [opened] = useState(thing);
  return <ShareDetails thing={opened} headingId={headingId} onMutated={onMutated} />;
}

/** Lets others see the open chat. */
export function ShareButton({ thing, onMutated }: { thing: SharedThing; onMutated(): void }) {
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
        aria-label={thing.heading}
        className="share-popover"
      >
        <Details thing={thing} onMutated={onMutated} />
      </PopoverContent>
    </Popover>
  );
}
