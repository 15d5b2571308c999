import { Cloud, FolderX, Laptop } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { useRuntimeLocationLabel } from '../../conversation/runtime/use-runtime-location-label';
import { BusyRing } from '../../identity/busy-ring';
import { Icon } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import './git-context-bar.css';

interface GitContextBarProps {
  conversation: Conversation | null;
  hasPlace: boolean;
  isRemoteProject: boolean;
  /** Whether it is still being checked where the chat runs: on this computer, on another one or in the cloud. */
  locationPending: boolean;
  /** Whether the chat's agent runs in the cloud. */
  isCloudActive: boolean;
  /** Opens the preview that runs in the cloud. Absent if there is none. */
  onOpenPreview?(): void;
  handoffStatus?: ReactNode;
  /** Tries to load the project again. Absent if that wouldn't help. */
  onProjectRetry?(): void;
  isProjectRetryDisabled: boolean;
  onGitRetry?(): void;
  isGitRetryDisabled: boolean;
  /** Additional controls at the end of the bar. */
  trailingControls?: ReactNode;
}

interface RetryButtonProps {
  /** A tooltip that names the action to retry, such as loading the project. */
  title: string;
  onClick(): void;
  disabled: boolean;
}

function RetryButton(props: RetryButtonProps) {
  return (
    <button type="button" className="u-git-context-bar__link" {...props}>
      Retry
    </button>
  );
}

/** The bar under the prompt. It shows where the chat runs, for example on this computer or in the cloud. */
export const GitContextBar = memo(function GitContextBar(props: GitContextBarProps) {
  const { conversation, hasPlace, isRemoteProject, locationPending, isCloudActive } = props;
  const { onProjectRetry, onGitRetry, onOpenPreview } = props;
  const { label, isChecking } = useRuntimeLocationLabel({
    conversation,
    locationPending,
    isCloudActive,
    isRemoteProject,
    isCollaborator: conversation?.access_role === 'collaborator',
  });
  if (!hasPlace && !onProjectRetry) return <span />;
  return (
    <div className="u-git-context-bar">
      {hasPlace ? (
        <span className="u-git-context-bar__location">
          {isChecking ? <BusyRing /> : <Icon icon={isCloudActive ? Cloud : Laptop} size={14} />}
          {label}
        </span>
      ) : (
        <span className="u-git-context-bar__issue">
          <Icon icon={FolderX} size={14} />
          Project unavailable
        </span>
      )}
      {onProjectRetry && (
        <RetryButton
          title="Load the project again"
          onClick={onProjectRetry}
          disabled={props.isProjectRetryDisabled}
        />
      )}
      {hasPlace && onGitRetry && (
        <RetryButton
          title="Refresh repository"
          onClick={onGitRetry}
          disabled={props.isGitRetryDisabled}
        />
      )}
      {hasPlace && onOpenPreview && (
        <button type="button" className="u-git-context-bar__link" onClick={onOpenPreview}>
          Open preview
        </button>
      )}
      {hasPlace && props.trailingControls}
      {hasPlace && props.handoffStatus}
    </div>
  );
});
