import { useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { DeploymentTool } from '../../screen-interfaces';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import type { ProjectSurface } from '../../services/placement/project-surface';
import type { SidePanelStore } from '../state/rail-owner';
import { DeploymentStore } from './deployment-store';
import { PublishFlow, type PublishFlowInputs, type WorkToPublish } from './publish-flow';
import type { PublishTab } from './publish-panel-tabs';
import type { Publishing } from './publishing-context';
import type { PublishFailureActions } from './remedies/use-publish-failure-remedy';
import {
  getPublishPlan,
  listFilesMissingFromNextVersion,
  publishWorkspace,
} from './send-workspace';
import { getPublishLimitError, usePublishAllowance } from './use-publish-allowance';

interface PublishingInputs {
  surface: ProjectSurface;
  /** Null until it has been loaded. */
  project: Project | null;
  /** The chat on screen, or null for a new one. */
  conversation: Conversation | null;
  rail: SidePanelStore;
  confirm: PublishFlowInputs['confirm'];
  help: PublishFailureActions;
}

/**
 * Returns the branch from which a chat started (`baseBranch`), and the branch into which its work will be merged
 * (`mergesInto`). `mergesInto` is null if the chat commits directly to its target branch.
 */
function getBranches(conversation: Conversation | null) {
  const git = conversation?.metadata?.git as Partial<Record<string, unknown>> | null | undefined;
  const baseBranch = typeof git?.base_branch === 'string' ? git.base_branch : null;
  const trunk = baseBranch ?? 'main';
  const mergesInto = typeof git?.branch === 'string' && git.branch !== trunk ? trunk : null;
  return { baseBranch, mergesInto };
}

/**
 * Returns what would be published from the open chat: its project, folder and branches. Returns null if the files can't
 * be published from here, for example because they are on another computer.
 */
function getWorkToPublish(
  surface: ProjectSurface,
  conversation: Conversation | null,
): WorkToPublish | null {
  const { projectId, projectName, projectPath, remoteConversationId } = surface;
  const isOwnCloudChat =
    conversation?.host_runtime?.location === 'cloud' && conversation.access_role !== 'collaborator';
  const cloudConversationId = isOwnCloudChat ? conversation.id : null;
  const isOnThisComputer = !remoteConversationId && projectPath;
  const isReachable = cloudConversationId || isOnThisComputer;
  if (!projectId || !surface.canUseProjectSurfaceActions || !isReachable) return null;
  return {
    projectId,
    cloudConversationId,
    projectName: projectName ?? null,
    projectPath: projectPath ?? null,
    ...getBranches(conversation),
  };
}

/** Provides the publishing state for the project of the chat on screen. */
export function useProjectPublishing(inputs: PublishingInputs) {
  const { surface, project, conversation, rail, confirm, help } = inputs;
  const projectId = surface.projectId ?? null;
  const { allowance, refetch } = usePublishAllowance(projectId !== null);
  const [focus, setFocus] = useState<Publishing['focus']>({
    projectId,
    count: 0,
    tab: 'overview',
  });
  const show = (tab: PublishTab) => {
    setFocus(({ count }) => ({ projectId, tab, count: count + 1 }));
    rail.openTab('deployments');
  };
  const latest = useLatest({ confirm, allowance: allowance.allowance, refetch, show });

  const [deployments] = useState(() => new DeploymentStore(() => latest().refetch()));
  const [flow] = useState(
    () =>
      new PublishFlow({
        deployments,
        confirm: (...question) => latest().confirm(...question),
        reveal: () => latest().show('overview'),
        refusalFor: (id) => getPublishLimitError(latest().allowance, id),
        look: getPublishPlan,
        listSaved: listFilesMissingFromNextVersion,
        send: publishWorkspace,
      }),
  );
  const loadedProject = project?.id === projectId ? project : null;
  const isOwner = loadedProject?.access_role !== 'member';
  const place = isOwner ? getWorkToPublish(surface, conversation) : null;
  // Runs before the browser draws the page, so that the deployments of the previous project don't appear in the new
  // one.
  useLayoutEffect(() => {
    deployments.enter(projectId);
    flow.enter(projectId, place);
  });
  useEffect(
    () => () => {
      flow.handleLogout();
      deployments.enter(null);
    },
    [flow, deployments],
  );

  const isOnGitHub = loadedProject?.source_provider === 'github';
  const canPublish = place !== null;
  const isOffered = canPublish || (isOwner && Boolean(projectId && surface.projectPath));
  const mayBeOffered = isOwner && surface.status === 'loading';
  /** When an agent publishes the project, shows the panel, as after a click on “Publish”. */
  const heedAgent = (tool: DeploymentTool) => {
    if (!isOffered) return;
    void deployments.refresh();
    show(tool === 'update_deployment_environment' ? 'environment' : 'overview');
  };
  const publishing = useMemo(
    (): Publishing => ({
      deployments,
      flow,
      allowance,
      isOffered,
      mayBeOffered,
      canPublish,
      isOnGitHub,
      isOwner,
      focus,
      help,
    }),
    [
      deployments,
      flow,
      allowance,
      isOffered,
      mayBeOffered,
      canPublish,
      isOnGitHub,
      isOwner,
      focus,
      help,
    ],
  );
  return { publishing, heedAgent };
}
