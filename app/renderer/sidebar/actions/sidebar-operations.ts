/*
 * Archives, removes and leaves chats and projects for the sidebar. Once any needed consent is
 * given, the actual work goes to `scheduleRemoval`, which runs it later unless the user undoes it.
 * Removing a chat and removing a project share `askToRemove`, which looks for new work once more
 * before it deletes anything; archiving a project's chats repeats a consent check for each chat
 * instead. `removing` and `leaving` hold the ids in progress, so that a repeated click on the same
 * item is ignored. The sidebar and the open page are read through `inputs` when needed, because
 * they may have changed during a wait.
 */
import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import { archiveChat } from '../../conversation/records/archive-chat';
import {
  askForArchiveConsent,
  isArchivingCoveredByConsent,
} from '../../conversation/records/ask-to-archive';
import { getSentPromptCount } from '../../conversation/sending/sent-prompts';
import {
  CHECKING_UNMERGED_WORK,
  describeUnmergedWork,
  hasActiveRuntimeHandoff,
  removeChatConfirmText,
  SANDBOX_WARNING,
} from '../../handoff/remove-chat-confirm-text';
import { showMessageIfSlow } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { Project } from '../../services/cloud/projects/project';
import { scheduleRemoval } from '../../services/pending-removals';
import {
  archiveConversationAndStopPreview,
  closeProjectPreviews,
  deleteConversationAndCloseBrowserTabs,
} from '../../services/placement/close-browser';
import { disconnectLocalProject } from '../../services/placement/disconnect-local-project';
import { announceProjectLeft } from '../../services/placement/leave-announcements';
import { mayHaveRunningAgents, RUNNING_AGENTS_WARNING } from '../../services/running-agents';
import { isNotFound } from '../../services/session/api-error';
import { showAlert } from '../../services/show-alert';
import { canManageChat } from '../rows/can-manage-chat';
import type { SidebarState } from '../sidebar-state';

/**
 * Limits how long the question about removing a project can wait for the list of deployments.
 */
const DEPLOYMENT_CHECK_TIMEOUT_MS = 5000;
/** Browsers allow only six connections to the service. Some of them must stay free for loading the lists. */
const MAX_CONCURRENT_REQUESTS = 4;
const APP_DELETION_WARNING =
  'The project’s published app will be deleted, including all data that the app has saved.';
const POSSIBLE_APP_DELETION_WARNING =
  'If the project has a published app, the app will be deleted, including all data that it has saved.';

/** The functions through which the operations read and change the state of the sidebar and the window. */
interface SidebarOperationInputs {
  sidebar(): SidebarState;
  confirm(message: string, confirmLabel: string): Promise<boolean>;
  activeConversationId(): string | null;
  activeProjectId(): string | null;
  /** Called after a chat was deleted, so that its page can be closed. */
  onDeleteConversation(conversationId: string): void;
  onSelectProject(project: Project | null): void;
  /**
   * Called if removing the open project failed. Its page was closed before the removal, so the callback can reopen it.
   */
  onProjectKept(project: Project): void;
}

const CHAT_NOT_REMOVED = 'Failed to remove this chat. Please try again.';
const CHATS_NOT_ARCHIVED = 'Some chats could not be archived. Please try again.';
const CHATS_OF_OTHERS =
  'You can only archive chats that you host, and you host none in this project.';
const PROJECT_NOT_REMOVED = 'Failed to remove this project. Please try again.';

const getGroupKey = ({ project_id }: Conversation) => project_id ?? 'none';
const formatChatCount = (count: number) => `${count} ${count === 1 ? 'chat' : 'chats'}`;

/** Calls `work` for each chat, and returns all results, including errors. */
async function runForEach(
  chats: readonly Conversation[],
  work: (id: string) => Promise<void>,
): Promise<PromiseSettledResult<void>[]> {
  // `allSettled` turns a failure into a result, so that one failed chat doesn't stop the others.
  // Each call returns a list with one entry, and `flat` joins them, for example [[ok], [failed]]
  // becomes [ok, failed]. Callers rely on entry i belonging to chat i.
  const runForChat = ({ id }: Conversation) => Promise.allSettled([work(id)]);
  const results = await mapWithConcurrency(MAX_CONCURRENT_REQUESTS, chats, runForChat);
  return results.flat();
}

/**
 * A chat that is already gone counts as deleted, so removing a project can be repeated after only
 * some of its chats were deleted.
 */
async function deleteIfExists(id: string): Promise<void> {
  try {
    await cloudApi.deleteConversation(id);
  } catch (error) {
    if (!isNotFound(error)) throw error;
  }
}

/** Deletes or leaves a project. Also succeeds if the user no longer has access to the project. */
async function endProjectAccess(
  { id }: Project,
  request: (id: string) => Promise<void>,
): Promise<void> {
  try {
    await request(id);
  } catch (error) {
    if (!isNotFound(error)) throw error;
    // “Not found” alone doesn't prove that access has ended. If the project is still in the list,
    // the request really failed and its error is passed on.
    const projects = await cloudApi.listProjects();
    if (projects.some((project) => project.id === id)) throw error;
  }
}

/** Returns a warning if removing the project also deletes a published app. Otherwise, returns an empty string. */
async function describeAppDeletion({ id }: Project): Promise<string> {
  try {
    const runs = await deploymentsApi.list(id, AbortSignal.timeout(DEPLOYMENT_CHECK_TIMEOUT_MS));
    return runs.some(({ status }) => status === 'live') ? `${APP_DELETION_WARNING} ` : '';
  } catch {
    // A failure or timeout doesn't block the removal; the question then uses the conditional
    // wording.
    return `${POSSIBLE_APP_DELETION_WARNING} `;
  }
}

/**
 * Returns the question that asks the user to confirm the removal of a project, including everything that will be lost.
 */
async function createProjectRemovalQuestion(project: Project, chats: readonly Conversation[]) {
  // Gathers the facts in parallel to shorten the wait. If one of them rejects, there is no
  // question and the removal doesn't begin.
  const [appDeletion, unmergedWork, areAgentsRunning, hasSandbox] = await Promise.all([
    describeAppDeletion(project),
    describeUnmergedWork(chats),
    mayHaveRunningAgents(chats),
    mapWithConcurrency(MAX_CONCURRENT_REQUESTS, chats, ({ id }) => hasActiveRuntimeHandoff(id)),
  ]);
  const heading = `Remove project "${project.name}"?`;
  const consequences = `${appDeletion}Your local project folder and any remote Git repository will remain.`;
  if (chats.length === 0) {
    return `${heading}\nThis will remove the project from Vostrel. ${consequences}`;
  }
  // `askToRemove` searches the question for `RUNNING_AGENTS_WARNING`, so that text must be
  // included unchanged whenever agents may be running.
  const sentences = [
    `This will remove the project from Vostrel and permanently delete ${formatChatCount(chats.length)} in it.`,
    ...(areAgentsRunning ? [RUNNING_AGENTS_WARNING] : []),
    consequences,
    hasSandbox.includes(true) ? SANDBOX_WARNING : 'Deleted chats cannot be recovered.',
  ];
  return `${heading}\n${unmergedWork}${sentences.join(' ')}`;
}

/**
 * Creates the operations that archive, remove or leave chats and projects. The user can undo each operation for a few
 * seconds.
 */
export function createSidebarOperations(inputs: SidebarOperationInputs) {
  const { confirm } = inputs;
  const leaving = new Set<string>();
  // Chat and project ids share this set. An id stays in it while the question is open, during the
  // undo period and until the removal ends.
  const removing = new Set<string>();

  const showError = (error: unknown, fallback: string) => {
    console.error(fallback, error);
    showAlert(getFailureMessage(error, fallback));
  };
  // Reports a failure to the user and doesn't pass it on, so callers don't need their own handler.
  const attempt = async (fallback: string, work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      showError(error, fallback);
    }
  };

  /**
   * Asks for confirmation, and then removes the chat or project after a few seconds, unless the user clicks “Undo”.
   * Cancels the removal if a prompt is sent or an agent starts to work in the meantime. Ignores further calls for the
   * same item.
   */
  const askToRemove = async (
    { id, name, message, failure }: Record<'id' | 'name' | 'message' | 'failure', string>,
    createQuestion: () => Promise<string>,
    chats: readonly Conversation[],
    listChats: () => Promise<readonly Conversation[]>,
    remove: () => Promise<void>,
  ): Promise<void> => {
    // No `await` stands between this check and the `add`, so two quick clicks can't both get
    // through.
    if (removing.has(id)) return;
    removing.add(id);
    // Counted before the question appears, so prompts sent while the dialog is open are noticed
    // too.
    const prompts = new Map(chats.map((chat) => [chat.id, getSentPromptCount(chat.id)]));
    const finish = () => void removing.delete(id);
    try {
      const question = await createQuestion();
      const isConfirmed = await confirm(question, 'Remove');
      if (!isConfirmed) return finish();
      // A user who has accepted the warning has agreed to stop running agents, so only new prompts
      // or chats can then cancel the removal.
      const isUserWarned = question.includes(RUNNING_AGENTS_WARNING);
      // Lists the chats again at the end of the undo period. A chat whose count went from 2 to 3
      // is new work, and so is a chat added since, because the map has no entry for it and
      // `undefined` differs from its count.
      const hasNewWork = async () => {
        const currentChats = await listChats();
        const isNew = (chat: Conversation) => prompts.get(chat.id) !== getSentPromptCount(chat.id);
        return currentChats.some(isNew) || (!isUserWarned && mayHaveRunningAgents(currentChats));
      };
      const removeUnlessBusy = async () => {
        const isBusy = await hasNewWork();
        if (!isBusy) return remove();
        showAlert(
          `“${name}” wasn’t removed\nAn agent has started working in the meantime. Remove “${name}” again to stop the agent.`,
        );
      };
      // The id is released after success, failure or cancellation alike, but not before the work
      // has ended.
      const removeLater = () => attempt(failure, removeUnlessBusy).finally(finish);
      // Includes the chats, so that a project's chats are marked as being removed together with
      // the project.
      const ids = [id, ...chats.map((chat) => chat.id)];
      // `finish` is passed as well, so that an undo frees the id for another attempt.
      scheduleRemoval(ids, message, removeLater, finish);
    } catch (error) {
      finish();
      throw error;
    }
  };

  // After a deletion (`isGone`), the chat's page is closed in any case; after archiving, only if
  // the chat is open.
  const removeFromSidebar = async (conversation: Conversation, isGone: boolean) => {
    const sidebar = inputs.sidebar();
    sidebar.removeConversationFromSidebar(conversation);
    if (isGone || inputs.activeConversationId() === conversation.id) {
      inputs.onDeleteConversation(conversation.id);
    }
    await sidebar.refreshConversationGroup(getGroupKey(conversation));
  };

  async function askToRemoveChat(conversation: Conversation): Promise<void> {
    const { id, title } = conversation;
    const name = title || 'New chat';
    const remove = async () => {
      await deleteConversationAndCloseBrowserTabs(id);
      await removeFromSidebar(conversation, true);
    };
    // The list for the second check is just this chat, so here only a sent prompt or a running
    // agent can cancel the removal.
    await askToRemove(
      { id, name, message: `Removing chat “${name}”…`, failure: CHAT_NOT_REMOVED },
      () => removeChatConfirmText(id, { hasUndo: true }),
      [conversation],
      async () => [conversation],
      remove,
    );
  }

  async function archiveChats(project: Project): Promise<void> {
    const activeChats = await inputs.sidebar().listAllProjectConversations(project.id, 'active');
    const chats = activeChats.filter(canManageChat);
    const count = chats.length;
    // An empty project ends silently, but one that has only other people's chats gets an
    // explanation.
    if (activeChats.length > 0 && count === 0) showAlert(CHATS_OF_OTHERS);
    if (count === 0) return;
    const confirmation = await askForArchiveConsent(chats, confirm);
    if (!confirmation) return;
    const archive = async (id: string) => {
      // Checked right before each request, because an agent may have started during the undo
      // period. The error affects this chat alone, as `runForEach` collects it.
      const canArchive = await isArchivingCoveredByConsent(confirmation, id);
      if (!canArchive) throw new Error('An agent is working in this chat.');
      await archiveConversationAndStopPreview(id);
    };
    const message = `Archiving ${formatChatCount(count)} of ${project.name}…`;
    const ids = chats.map(({ id }) => id);
    scheduleRemoval(ids, message, async () => {
      const outcomes = await showMessageIfSlow(message, runForEach(chats, archive));
      const isArchived = (index: number) => outcomes[index]?.status === 'fulfilled';
      if (!chats.every((_chat, index) => isArchived(index))) showAlert(CHATS_NOT_ARCHIVED);
      // `findIndex` returns -1 if the open chat isn't among them; `chats[-1]` is then undefined
      // and no page is closed.
      const open = chats.findIndex(({ id }) => id === inputs.activeConversationId());
      if (chats[open] && isArchived(open)) inputs.onDeleteConversation(chats[open].id);
      await inputs.sidebar().refreshConversationGroup(project.id);
    });
  }

  async function removeListedProject(project: Project, chats: readonly Conversation[]) {
    // Must succeed first: if the previews can't be closed, the error leaves all chats and the
    // project in place.
    await closeProjectPreviews(project.id, project.path);
    const outcomes = await runForEach(chats, deleteIfExists);
    // Done before the failure is thrown, because the open chat may be deleted even though another
    // one wasn't.
    const open = chats.findIndex(({ id }) => id === inputs.activeConversationId());
    if (chats[open] && outcomes[open]?.status === 'fulfilled') {
      inputs.onDeleteConversation(chats[open].id);
    }
    const failure = outcomes.find((outcome) => outcome.status === 'rejected');
    // One chat that couldn't be deleted is enough to keep the project; the user sees the first
    // failure in list order.
    if (failure) throw failure.reason;
    const isOpen = () => inputs.activeProjectId() === project.id;
    const wasOpen = isOpen();
    // Closes the project before deleting it, so that the user can't create a chat in it meanwhile.
    if (wasOpen) inputs.onSelectProject(null);
    try {
      await endProjectAccess(project, cloudApi.deleteProject);
    } catch (error) {
      if (wasOpen) inputs.onProjectKept(project);
      throw error;
    }
    const sidebar = inputs.sidebar();
    sidebar.removeProjectFromSidebar(project.id);
    // The user may have opened the project again while it was being deleted.
    if (isOpen()) inputs.onSelectProject(null);
    await sidebar.refreshSidebar(sidebar.expandedProjectIds.filter((id) => id !== project.id));
  }

  async function askToRemoveProject(project: Project): Promise<void> {
    const { id, name } = project;
    const message = `Removing project “${name}”…`;
    const list = () => inputs.sidebar().listAllProjectConversations(id);
    const chats = await list();
    const remove = async () => {
      try {
        // Deletes just the chats that the user was asked about; a chat added later has already
        // cancelled the removal in `askToRemove`.
        await showMessageIfSlow(message, removeListedProject(project, chats));
      } catch (error) {
        showError(error, PROJECT_NOT_REMOVED);
        // Loads the list again, because it must show the chats that couldn't be deleted.
        await inputs.sidebar().refreshConversationGroup(id);
      }
    };
    await askToRemove(
      { id, name, message, failure: PROJECT_NOT_REMOVED },
      () => showMessageIfSlow(CHECKING_UNMERGED_WORK, createProjectRemovalQuestion(project, chats)),
      chats,
      list,
      remove,
    );
  }

  async function endMembership(project: Project): Promise<void> {
    try {
      await endProjectAccess(project, cloudApi.leaveProject);
    } catch (error) {
      // If leaving fails, the project stays in the sidebar and no announcement is sent.
      showError(error, 'Failed to leave project.');
      return;
    }
    inputs.sidebar().removeProjectFromSidebar(project.id);
    announceProjectLeft(project.id);
    // Access has already ended here, so a failed cleanup on this computer only leads to a message.
    await disconnectLocalProject(project.id).catch((error) => {
      console.error('Failed to clean up after leaving a project:', error);
      showAlert('You left the project. Local cleanup is pending and will be retried.');
    });
  }

  /**
   * Returns a warning about unmerged changes in the user's own chats. After the user has left the project, these
   * changes exist only on this computer.
   */
  async function describeOwnUnmergedWork(projectId: string): Promise<string> {
    // If the chats can't be listed, the question appears without this warning.
    const chats = await inputs
      .sidebar()
      .listAllProjectConversations(projectId)
      .catch(() => []);
    return describeUnmergedWork(chats.filter(canManageChat));
  }

  async function leaveProject(project: Project): Promise<void> {
    const { id, name, access_role } = project;
    // Owners are ignored, and so is a second call while the first is still in progress.
    if (access_role === 'owner' || leaving.has(id)) return;
    leaving.add(id);
    const finish = () => void leaving.delete(id);
    const unmerged = await showMessageIfSlow(CHECKING_UNMERGED_WORK, describeOwnUnmergedWork(id));
    const question = `Leave project "${name}"?\nIt will be removed from your Vostrel app and you will lose access. The shared project, conversations, and local files will not be deleted.\n${unmerged}`;
    // `trim` removes the line break left at the end when there is no unmerged work.
    const isConfirmed = await confirm(question.trim(), 'Leave project');
    if (!isConfirmed) return finish();
    const leave = () => endMembership(project).finally(finish);
    scheduleRemoval([id], `Leaving project “${name}”…`, leave, finish);
  }

  return {
    archiveChat: (chat: Conversation) =>
      archiveChat(chat, confirm, () => removeFromSidebar(chat, false)),
    removeChat: (chat: Conversation) => attempt(CHAT_NOT_REMOVED, () => askToRemoveChat(chat)),
    archiveProjectChats: (project: Project) =>
      attempt(CHATS_NOT_ARCHIVED, () => archiveChats(project)),
    removeProject: (project: Project) =>
      attempt(PROJECT_NOT_REMOVED, () => askToRemoveProject(project)),
    leaveProject,
  };
}
