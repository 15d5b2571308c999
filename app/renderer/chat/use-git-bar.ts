/*
 * Assembles the inputs of the git bar from the page, the chat session and the user's preferences.
 * The backup controls are created first, because the bar takes them as its trailing controls. Both
 * can produce a notice: the bar returns its own, while the controls report theirs through local
 * state. The newer of the two replaces the bar's notice in the result.
 */
import { useState } from 'react';
import { useOptionalUserPreferences } from '../account/preferences/user-preferences';
import type { GitNotice } from '../changes/git-bar/git-notice';
import { useCodeBackupControls } from '../changes/git-bar/use-code-backup';
import { useGitContextBar } from '../changes/git-bar/use-git-context-bar';
import type { ChatPageProps } from './chat-page-props';
import type { ChatSession } from './use-chat-session';

/**
 * Decides which of two notices is newer by comparing them with those of the previous render. If
 * the control's notice changes, it wins, even if the bar's changes at the same time; if only the
 * bar's changes, the bar wins. If the newer one is null, the other is shown: after the bar's
 * message is cleared, an earlier control notice appears again.
 */
function useNewestNotice(ofBar: string | null, ofControl: GitNotice | null): GitNotice | null {
  const [seen, setSeen] = useState({ ofBar, ofControl, isBarNewer: true });
  if (seen.ofBar !== ofBar || seen.ofControl !== ofControl) {
    // Setting state while rendering makes React render again at once, before the outdated choice
    // is shown. The condition above ends this, because the stored values then match.
    setSeen({ ofBar, ofControl, isBarNewer: seen.ofControl === ofControl });
  }
  const barNotice: GitNotice | null = ofBar === null ? null : { message: ofBar, tone: 'error' };
  return seen.isBarNewer ? (barNotice ?? ofControl) : (ofControl ?? barNotice);
}

/**
 * Returns the bar below the composer, which shows whether the chat works on this computer or in the cloud. Also returns
 * the latest message about the chat's checkout, for example after a sync with GitHub.
 */
export function useGitBar(page: ChatPageProps, { thread, runtime, chat }: ChatSession) {
  const { projectSurface: surface, conversationId, activeProject } = page;
  // The thread can still hold another conversation than the page shows. That one is treated as not
  // loaded, so its project and title aren't used for this chat.
  const conversation = thread.conversation?.id === conversationId ? thread.conversation : null;
  // A new chat has no id and nothing to load, so it counts as loaded.
  const isLoaded = conversationId === null || conversation !== null;
  const isUnresolved = surface.status === 'unresolved';
  const isProjectResolving =
    surface.hasProjectSurface && (isUnresolved || surface.status === 'loading');
  const areGitActionsDisabled = !surface.canUseProjectSurfaceActions || !isLoaded;
  const projectPath = (isLoaded || isProjectResolving ? surface.projectPath : null) ?? null;
  // A conversation without a project id counts as belonging to the active project.
  const isOfProject = !conversation?.project_id || conversation.project_id === activeProject?.id;
  const preferences = useOptionalUserPreferences()?.preferences;
  const [controlNotice, setControlNotice] = useState<GitNotice | null>(null);
  const trailingControls = useCodeBackupControls({
    project: isLoaded && isOfProject ? activeProject : null,
    conversationId,
    chatPath: projectPath,
    runsOnThisDevice: runtime.runsOnThisDevice,
    isAgentBusy: thread.isActorBusy,
    areGitActionsDisabled,
    describeChat: () => ({
      conversationTitle: conversation?.title,
      modelSelection: conversation?.model_selection ?? preferences?.default_model_selection,
    }),
    onProjectUpdated: page.onProjectUpdated,
    onNotice: setControlNotice,
    onOpenGitHubSettings: () => page.onNavigateToSettings('github-integration'),
    onAskAgent: (prompt) => void chat.handleNextAction({ prompt }),
  });
  const gitBar = useGitContextBar({
    conversation,
    projectPath,
    trailingControls,
    remoteConversationId: surface.remoteConversationId ?? null,
    runtimeHandoff: runtime.runtimeHandoff,
    openPage: page.openPage,
    isProjectResolving,
    onProjectRetry: isUnresolved && isLoaded ? page.retryProjectLoad : undefined,
    areGitActionsDisabled,
    isAgentBusy: thread.isActorBusy,
    onConversationUpdated(updated) {
      thread.setConversation(updated);
      page.onConversationUpdated();
    },
    onMessagesChanged: runtime.reloadRuntimeContext,
  });
  // `notice` must come after the spread, or the bar's own notice would overwrite the chosen one.
  return { ...gitBar, notice: useNewestNotice(gitBar.notice, controlNotice) };
}
