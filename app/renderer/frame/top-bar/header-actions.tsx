/*
 * Offers sharing and publishing as buttons and, in a narrow bar, also through a menu. The
 * publishing state comes from two external stores, and what is derived from them feeds both the
 * button and the menu item, so the two agree on label, handler and whether they are disabled.
 * Sharing takes two paths: the button has its own popover, while the menu item records a target
 * that opens a dialog.
 */
import { CloudUpload, Ellipsis, UserPlus } from 'lucide-react';
import { useState, useSyncExternalStore } from 'react';
import { BusyRing } from '../../identity/busy-ring';
import {
  Button,
  classNames,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  ShortcutTooltip,
} from '../../kit';
import { useLastNonNullValue } from '../../kit/use-last-value';
import { InviteCollaboratorsModal } from '../../projects/sharing/invite-collaborators-modal';
import type { ShareTarget } from '../../projects/sharing/share-target';
import type { Publishing } from '../../rail/publishing/publishing-context';
import { getPublishDisabledReason, VERSION_IN_PROGRESS } from '../../rail/publishing/run-texts';
import { ShareButton } from './share-button';

interface HeaderActionsProps {
  /** The project or chat that the share button shares. Null if the user can't share it. */
  shared: ShareTarget | null;
  /** Whether it may soon be possible to share the chat: once it is loaded, or once its first prompt has been sent. */
  mayBeShared: boolean;
  /**
   * Brings the two stores and the flags that decide whether publishing is shown and permitted.
   */
  publishing: Publishing;
  /** Whether a menu replaces the buttons, because the bar is too narrow. */
  isCompact: boolean;
  onMutated(): void;
}

/** The buttons for sharing the chat and publishing its app. */
export function HeaderActions(props: HeaderActionsProps) {
  const { shared, publishing, isCompact, onMutated } = props;
  // With isOffered the publish button is real. With mayBeOffered alone it is rendered as awaited,
  // and the menu leaves it out.
  const { flow, deployments, isOffered, mayBeOffered, canPublish } = publishing;
  // React calls subscribe and getState as plain functions, so they must work without their object.
  // The state must also stay the same object until something changes, or React would keep
  // rendering.
  const { isLooking, isPublishing } = useSyncExternalStore(flow.subscribe, flow.getState);
  const { runs } = useSyncExternalStore(deployments.subscribe, deployments.getState);
  const isQueuing = flow.isWaitingForDeployment(runs);
  // A reason from the first run takes precedence over a publish that is in progress. The list may
  // be empty, in which case runs[0] is undefined.
  const refusal =
    getPublishDisabledReason(runs[0]) ?? (isPublishing ? VERSION_IN_PROGRESS : undefined);
  // If canPublish is false and there is no refusal, the button is disabled without a reason to
  // show.
  const isDisabled = !canPublish || refusal !== undefined;
  const publishLabel = isQueuing ? 'Queuing…' : 'Publish';
  const publish = () => void flow.publish();
  // The target at the moment the menu item was chosen, or null while the dialog is closed. A later
  // change of the shared prop does not affect an open dialog.
  const [opened, setOpened] = useState<ShareTarget | null>(null);
  const shown = useLastNonNullValue(opened);
  // The key on the share button changes with isCompact, which remounts it and so closes its
  // popover when the layout switches. The dialog stands outside the compact menu, so it survives
  // both the closing of the menu and a bar that becomes wide again.
  return (
    <>
      {shared && <ShareButton key={String(isCompact)} target={shared} onMutated={onMutated} />}
      {!shared && props.mayBeShared && (
        // Reserves the button's space, so that nothing moves when it appears.
        <Button asChild size="xs" className="share-button is-awaited" aria-hidden="true">
          <span>Share</span>
        </Button>
      )}
      {(isOffered || mayBeOffered) && (
        <Button
          size="xs"
          className={classNames('publish-button', !isOffered && 'is-awaited')}
          aria-label={isQueuing ? 'Queuing publish' : 'Publish current workspace'}
          disabled={isDisabled}
          disabledReason={refusal}
          onClick={publish}
        >
          {(isLooking || isQueuing) && <BusyRing />}
          {publishLabel}
        </Button>
      )}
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
            {shared && (
              <DropdownMenuItem onSelect={() => setOpened(shared)}>
                <Icon icon={UserPlus} />
                Share
              </DropdownMenuItem>
            )}
            {isOffered && (
              <DropdownMenuItem disabled={isDisabled} onSelect={publish}>
                <Icon icon={CloudUpload} />
                {publishLabel}
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {shown && (
        <InviteCollaboratorsModal
          open={opened !== null}
          target={shown}
          onClose={() => setOpened(null)}
          onMutated={onMutated}
        />
      )}
    </>
  );
}
