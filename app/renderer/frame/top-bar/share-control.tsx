import { useId, useState } from 'react';
import { Button, Popover, PopoverContent, PopoverTrigger } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import { ShareDetails } from '../../sidebar/sharing/share-details';
import { sharedConversation } from '../../sidebar/sharing/shared-conversation';
import { sharedProject } from '../../sidebar/sharing/shared-project';
import type { SharedThing } from '../../sidebar/sharing/shared-thing';

export interface ShareControlProps {
  conversation: Conversation | null;
  /** The one that the window shows, which may still be another than the chat's own. */
  project: Project | null;
  onMutated(): void;
}

/** What is shared with a chat: its whole project, where it has one. */
function sharedWith(conversation: Conversation, project: Project | null): SharedThing | null {
  if (conversation.access_role === 'collaborator') return null;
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
export function ShareControl({ conversation, project, onMutated }: ShareControlProps) {
  const thing = conversation && sharedWith(conversation, project);
  if (!thing) return null;
  return (
    <Popover key={conversation.id}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" aria-label="Share conversation">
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
