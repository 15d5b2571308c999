/*
 * Works out what an open chat can share and offers it through a button with a popover or, in a
 * narrow bar, also through a menu item that opens a dialog. Both paths start from the same thing
 * and report changes through the same callback. Each holds on to the thing it was opened for, so
 * that new props don't swap the content under the user's hands.
 */
import { Ellipsis, UserPlus } from 'lucide-react';
import { useId, useState } from 'react';
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  Popover,
  PopoverContent,
  PopoverTrigger,
  ShortcutTooltip,
} from '../../kit';
import { useLastShown } from '../../kit/use-last-shown';
import { InviteCollaboratorsModal } from '../../projects/sharing/invite-collaborators-modal';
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
  // A missing access role passes, because just 'collaborator' is turned away.
  if (!conversation || conversation.access_role === 'collaborator') return null;
  if (!conversation.project_id) return sharedConversation(conversation);
  // If the chat belongs to p1 while the window shows p2 or no project, the result is null and not
  // the chat alone. A plain member of the project gets null as well. As project_id is not empty
  // here, equal ids also prove that the project is not null.
  const isShown = project?.id === conversation.project_id && project.access_role !== 'member';
  return isShown ? sharedProject(project) : null;
}

/**
 * A component of its own within the popover's content, so that its state begins when that content
 * is mounted and not when the button is.
 */
function Details({ thing, onMutated }: { thing: SharedThing; onMutated(): void }) {
  const headingId = useId();
  // It goes on with what it was opened for, whatever becomes of the record meanwhile.
  const [opened] = useState(thing);
  return <ShareDetails thing={opened} headingId={headingId} onMutated={onMutated} />;
}

/**
 * The thing can't be null, so the caller has to leave the control out if sharedWith returns null.
 */
interface ShareControlProps {
  thing: SharedThing;
  /** There is no room for the button: a menu leads to the same. */
  isCompact: boolean;
  onMutated(): void;
}

/** Lets others see the open chat. */
export function ShareControl({ thing, isCompact, onMutated }: ShareControlProps) {
  // Set when the menu item is chosen, and null while the dialog is closed.
  const [opened, setOpened] = useState<SharedThing | null>(null);
  // The dialog is rendered as long as this has a value, while its open state follows the value
  // above. It can thus be closed and still have a thing to show.
  const shown = useLastShown(opened);
  // A change of isCompact gives the popover a new key, and the remount closes it, so it does not
  // stay open across a switch of layout. The dialog is not bound to isCompact and stays open if
  // the bar widens.
  return (
    <>
      <Popover key={String(isCompact)}>
        <PopoverTrigger asChild>
          <Button
            variant="ghost"
            size="sm"
            aria-label="Share conversation"
            className="share-button"
          >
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
      {isCompact && (
        <DropdownMenu>
          <ShortcutTooltip label="More actions">
            <DropdownMenuTrigger asChild>
              <Button
                variant="ghost"
                size="icon-sm"
                aria-label="More actions"
                className="icon-button"
              >
                <Icon icon={Ellipsis} />
              </Button>
            </DropdownMenuTrigger>
          </ShortcutTooltip>
          <DropdownMenuContent align="end">
            <DropdownMenuItem onSelect={() => setOpened(thing)}>
              <Icon icon={UserPlus} />
              Share
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {shown && (
        <InviteCollaboratorsModal
          open={opened !== null}
          thing={shown}
          onClose={() => setOpened(null)}
          onMutated={onMutated}
        />
      )}
    </>
  );
}
