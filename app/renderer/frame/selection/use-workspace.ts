/*
 * Joins the hooks for routing, chat data, project location and tabs into one object, and keeps
 * their copies of a project in step. The selection leads: it decides which chat is loaded, the
 * chat decides the project, and both feed the tabs. Effects then carry a loaded project back into
 * the selection, and newer versions from the sidebar's list into the tabs, the query cache and the
 * selection.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useConversationMetadata } from '../../conversation/records/use-conversation-metadata';
import type { Project } from '../../services/cloud/projects/project';
import { writeProjectQuery } from '../../services/placement/project-query';
import { useAuth } from '../../services/session/auth-provider';
import { showAlert } from '../../services/show-alert';
import type { ConfirmationService } from '../messages/confirmation';
import { useProjectsFromSidebar } from '../use-known-projects';
import type { ListRefresher } from '../use-refresh-keys';
import { getSelectionWithReplacedProject } from './selection';
import { useAccessReconciliation } from './use-access-reconciliation';
import { useActiveProjectSurface } from './use-active-project-surface';
import { useAppRouting } from './use-app-routing';
import { useConversationActions } from './use-conversation-actions';
import { useWorkspaceTabs } from './use-workspace-tabs';

export type Workspace = ReturnType<typeof useOpenChatProjectAndTabs>;

/** Returns the open chat, project and tabs, and functions to change them. */
export function useOpenChatProjectAndTabs(
  { confirm }: ConfirmationService,
  listRefresher: ListRefresher,
) {
  const client = useQueryClient();
  const userId = useAuth().user?.id ?? null;
  const routing = useAppRouting(userId);
  const { owner, selection } = routing;
  const { conversationId } = selection;
  const actions = useConversationActions(owner, {
    confirm,
    alert: showAlert,
    invalidateSidebar: listRefresher.invalidateSidebar,
  });
  const metadata = useConversationMetadata(conversationId);
  const surface = useActiveProjectSurface(selection, metadata.conversation);
  const { activeProject, loadedActiveConversation: conversation } = surface;
  const known = useProjectsFromSidebar();
  const tabs = useWorkspaceTabs(routing, actions, conversation, known.projects);
  useAccessReconciliation(owner, listRefresher, {
    userId,
    conversationId,
    metadata,
    availableProjects: known.projects,
  });

  const { tabsOwner, isReadingTabs } = tabs;
  // While a chat is loading, `activeProject` may still be the earlier selection, so nothing is
  // written until its id matches the chat's project. The selection changes first because
  // `followSelection` reads the project from it. Following also waits for the stored tabs.
  useEffect(() => {
    const isOfChat = activeProject && activeProject.id === conversation?.project_id;
    if (isOfChat)
      owner.applyChange((current) => getSelectionWithReplacedProject(current, activeProject));
    if (!isReadingTabs && (isOfChat || !conversationId)) tabsOwner.followSelection();
  }, [owner, tabsOwner, isReadingTabs, activeProject, conversationId, conversation?.project_id]);

  // The selection is touched only if it holds this project, so an update of another one doesn't
  // switch projects.
  const projectUpdated = (project: Project) => {
    tabsOwner.updateProject(project);
    void writeProjectQuery(client, project);
    if (owner.current.project?.id === project.id) {
      owner.applyChange((current) => getSelectionWithReplacedProject(current, project));
    }
  };
  // Starts with the list of the first render, so the first comparison finds no changes.
  const listed = useRef(known.projects);
  const applyNewerProjects = useEffectEvent((projects: readonly Project[]) => {
    const before = new Map(listed.current?.map((project) => [project.id, project.updated_at]));
    listed.current = projects;
    for (const project of projects) {
      const { id, updated_at = '' } = project;
      // The timestamps are compared as strings. A project listed with '10:00' and now '10:05' is
      // updated, while one that is new to the list is compared with itself and skipped, as is one
      // without a timestamp.
      if (updated_at > (before.get(id) ?? updated_at)) projectUpdated(project);
    }
  });
  useEffect(() => {
    if (known.projects) applyNewerProjects(known.projects);
  }, [known.projects]);

  return {
    ...routing,
    ...surface,
    conversation,
    actions,
    tabs,
    known,
    hasNowhereToChat: !conversationId && !activeProject,
    projectUpdated,
  };
}
