import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import { archiveChat } from '../../conversation/records/archive-chat';
import { askToArchive, mayStillArchive } from '../../conversation/records/ask-to-archive';
import { countPrompts } from '../../conversation/sending/sent-prompts';
import {
  hasActiveRuntimeHandoff,
  LOOKING_FOR_WORK,
  removeChatConfirmText,
  SANDBOX_WARNING,
  tellUnmergedWork,
} from '../../handoff/remove-chat-confirm-text';
import { tellIfLate } from '../../kit';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import type { Project } from '../../services/cloud/projects/project';
import { scheduleRemoval } from '../../services/leaving-rows';
import {
  archiveConversationWithBrowser,
  closeProjectBrowsers,
  deleteConversationWithBrowser,
} from '../../services/placement/close-browser';
import { disconnectLocalProject } from '../../services/placement/disconnect-local-project';
import { announceProjectLeft } from '../../services/placement/left-here';
import { isNotFound } from '../../services/session/api-error';
import { showAlert } from '../../services/show-alert';
import { mayBeAtWork, WORK_ENDS } from '../../services/work-under-way';
import { canManageChat } from '../rows/can-manage-chat';
import type { SidebarState } from '../sidebar-state';

const LOOK_MS = 5000;
/** The window has six connections to the service, and reads its lists over them too. */
const REQUESTS_AT_A_TIME = 4;
const APP_GOES = 'Its published app will be deleted, with all that the app has saved.';

/** What the operations need of the sidebar and the frame at the moment in which they run. */
interface SidebarOperationInputs {
  sidebar(): SidebarState;
  confirm(message: string, confirmLabel: string): Promise<boolean>;
  activeConversationId(): string | null;
  activeProjectId(): string | null;
  /** The chat is gone: whoever shows it leaves. */
  onDeleteConversation(conversationId: string): void;
  onSelectProject(project: Project | null): void;
  /** It was left to be removed, and could not be. */
  onProjectKept(project: Project): void;
}

const CHAT_NOT_REMOVED = 'Failed to remove this chat. Please try again.';
const CHATS_NOT_ARCHIVED = 'Some chats could not be archived. Please try again.';
const CHATS_OF_OTHERS = 'Only the host of a chat can archive it. You host none here.';
const PROJECT_NOT_REMOVED = 'Failed to remove this project. Please try again.';

const groupOf = ({ project_id }: Conversation) => project_id ?? 'none';
const counted = (count: number) => `${count} ${count === 1 ? 'chat' : 'chats'}`;

/** Each has ended before anybody looks at what is left. */
async function settleEach(
  chats: readonly Conversation[],
  work: (id: string) => Promise<void>,
): Promise<PromiseSettledResult<void>[]> {
  const settle = ({ id }: Conversation) => Promise.allSettled([work(id)]);
  return (await mapWithConcurrency(REQUESTS_AT_A_TIME, chats, settle)).flat();
}

async function deleteGoneOrNot(id: string): Promise<void> {
  try {
    await cloudApi.deleteConversation(id);
  } catch (error) {
    if (!isNotFound(error)) throw error;
  }
}

/** Also done where the project is gone already, or others have just removed the user from it. */
async function partWith({ id }: Project, part: (id: string) => Promise<void>): Promise<void> {
  try {
    await part(id);
  } catch (error) {
    if (!isNotFound(error)) throw error;
    if ((await cloudApi.listProjects()).some((project) => project.id === id)) throw error;
  }
}

/** It goes with its project, and with it what it has saved. */
async function wasPublished({ id }: Project): Promise<boolean> {
  // A service that can't say it won't remove the project either.
  const runs = await deploymentsApi.list(id, AbortSignal.timeout(LOOK_MS)).catch(() => []);
  return runs.some(({ status }) => status === 'live');
}

async function removeProjectText(project: Project, chats: readonly Conversation[]) {
  const [isPublished, unmerged, areAtWork, sandboxes] = await Promise.all([
    wasPublished(project),
    tellUnmergedWork(chats),
    mayBeAtWork(chats),
    mapWithConcurrency(REQUESTS_AT_A_TIME, chats, ({ id }) => hasActiveRuntimeHandoff(id)),
  ]);
  const remaining = 'Your local project folder and any remote Git repository will remain.';
  const left = isPublished ? `${APP_GOES} ${remaining}` : remaining;
  const heading = `Remove project "${project.name}"?`;
  if (chats.length === 0) {
    return `${heading}\nThis will remove the project from Vostrel. ${left}`;
  }
  const deleted = `This will remove the project from Vostrel and permanently delete ${counted(chats.length)} in it.${areAtWork ? ` ${WORK_ENDS}` : ''}`;
  const end = sandboxes.includes(true) ? SANDBOX_WARNING : 'Deleted chats cannot be recovered.';
  return `${heading}\n${unmerged}${deleted} ${left} ${end}`;
}

/**
 * What takes a chat or a project away. What nothing brings back later is asked first; all can be taken back
 * for a moment.
 */
export function createSidebarOperations(inputs: SidebarOperationInputs) {
  const { confirm } = inputs;
  const leaving = new Set<string>();
  const removing = new Set<string>();

  const alertOf = (error: unknown, fallback: string) => {
    console.error(fallback, error);
    showAlert(failureText(error, fallback));
  };
  const attempt = async (fallback: string, work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      alertOf(error, fallback);
    }
  };

  /**
   * Asks, and removes it a moment later. A second press meanwhile wants nothing more than the first. Where
   * somebody has written since the question, or an agent begun to work, all stays.
   */
  const askToRemove = async (
    { id, name, message, failure }: Record<'id' | 'name' | 'message' | 'failure', string>,
    lookAtIt: () => Promise<string>,
    chats: readonly Conversation[],
    listChats: () => Promise<readonly Conversation[]>,
    remove: () => Promise<void>,
  ): Promise<void> => {
    if (removing.has(id)) return;
    removing.add(id);
    const prompts = new Map(chats.map((chat) => [chat.id, countPrompts(chat.id)]));
    const stay = () => void removing.delete(id);
    try {
      const question = await lookAtIt();
      if (!(await confirm(question, 'Remove'))) return stay();
      const isEndKnown = question.includes(WORK_ENDS);
      const hasNewWork = async () => {
        const all = await listChats();
        const isNew = (chat: Conversation) => prompts.get(chat.id) !== countPrompts(chat.id);
        return all.some(isNew) || (!isEndKnown && mayBeAtWork(all));
      };
      const removeUnlessBusy = async () => {
        if (!(await hasNewWork())) return remove();
        showAlert(`“${name}” stays\nAn agent began to work there before it was removed.`);
      };
      const removeLater = () => attempt(failure, removeUnlessBusy).finally(stay);
      const ids = [id, ...chats.map((chat) => chat.id)];
      scheduleRemoval(ids, message, removeLater, stay);
    } catch (error) {
      stay();
      throw error;
    }
  };

  const takeOut = async (conversation: Conversation, isGone: boolean) => {
    const sidebar = inputs.sidebar();
    sidebar.removeConversationFromSidebar(conversation);
    if (isGone || inputs.activeConversationId() === conversation.id) {
      inputs.onDeleteConversation(conversation.id);
    }
    await sidebar.refreshConversationGroup(groupOf(conversation));
  };

  async function askToRemoveChat(conversation: Conversation): Promise<void> {
    const { id, title } = conversation;
    const name = title || 'New chat';
    const remove = async () => {
      await deleteConversationWithBrowser(id);
      await takeOut(conversation, true);
    };
    await askToRemove(
      { id, name, message: `Removing chat “${name}”…`, failure: CHAT_NOT_REMOVED },
      () => removeChatConfirmText(id, { hasUndo: true }),
      [conversation],
      async () => [conversation],
      remove,
    );
  }

  async function archiveChats(project: Project): Promise<void> {
    const all = await inputs.sidebar().listAllProjectConversations(project.id, 'active');
    const chats = all.filter(canManageChat);
    const count = chats.length;
    if (all.length > 0 && count === 0) showAlert(CHATS_OF_OTHERS);
    const wish = count > 0 && (await askToArchive(chats, confirm));
    if (!wish) return;
    const archive = async (id: string) => {
      if (!(await mayStillArchive(wish, id))) throw new Error('An agent works there.');
      await archiveConversationWithBrowser(id);
    };
    const message = `Archiving ${counted(count)} of ${project.name}…`;
    const ids = chats.map(({ id }) => id);
    scheduleRemoval(ids, message, async () => {
      const outcomes = await tellIfLate(message, settleEach(chats, archive));
      const isArchived = (index: number) => outcomes[index]?.status === 'fulfilled';
      if (!chats.every((_chat, index) => isArchived(index))) showAlert(CHATS_NOT_ARCHIVED);
      const open = chats.findIndex(({ id }) => id === inputs.activeConversationId());
      if (chats[open] && isArchived(open)) inputs.onDeleteConversation(chats[open].id);
      await inputs.sidebar().refreshConversationGroup(project.id);
    });
  }

  async function removeListedProject(project: Project, chats: readonly Conversation[]) {
    await closeProjectBrowsers(project.id, project.path);
    const outcomes = await settleEach(chats, deleteGoneOrNot);
    const open = chats.findIndex(({ id }) => id === inputs.activeConversationId());
    if (chats[open] && outcomes[open]?.status === 'fulfilled') {
      inputs.onDeleteConversation(chats[open].id);
    }
    const failure = outcomes.find((outcome) => outcome.status === 'rejected');
    if (failure) throw failure.reason;
    const isOpen = () => inputs.activeProjectId() === project.id;
    const wasOpen = isOpen();
    // Before it is gone: nobody begins a chat in it meanwhile.
    if (wasOpen) inputs.onSelectProject(null);
    try {
      await partWith(project, cloudApi.deleteProject);
    } catch (error) {
      if (wasOpen) inputs.onProjectKept(project);
      throw error;
    }
    const sidebar = inputs.sidebar();
    sidebar.removeProjectFromSidebar(project.id);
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
        await tellIfLate(message, removeListedProject(project, chats));
      } catch (error) {
        alertOf(error, PROJECT_NOT_REMOVED);
        // What is left is listed, so that trying again can end it.
        await inputs.sidebar().refreshConversationGroup(id);
      }
    };
    await askToRemove(
      { id, name, message, failure: PROJECT_NOT_REMOVED },
      () => tellIfLate(LOOKING_FOR_WORK, removeProjectText(project, chats)),
      chats,
      list,
      remove,
    );
  }

  async function endMembership(project: Project): Promise<void> {
    try {
      await partWith(project, cloudApi.leaveProject);
    } catch (error) {
      alertOf(error, 'Failed to leave project.');
      return;
    }
    inputs.sidebar().removeProjectFromSidebar(project.id);
    announceProjectLeft(project.id);
    await disconnectLocalProject(project.id).catch((error) => {
      console.error('Failed to clean up after leaving a project:', error);
      showAlert('You left the project. Local cleanup is pending and will be retried.');
    });
  }

  /** His chats stay with the project, and what they have changed with him. */
  async function ownUnmergedWork(projectId: string): Promise<string> {
    const chats = await inputs
      .sidebar()
      .listAllProjectConversations(projectId)
      .catch(() => []);
    return tellUnmergedWork(chats.filter(canManageChat));
  }

  async function leaveProject(project: Project): Promise<void> {
    const { id, name, access_role } = project;
    if (access_role === 'owner' || leaving.has(id)) return;
    leaving.add(id);
    const stay = () => void leaving.delete(id);
    const unmerged = await tellIfLate(LOOKING_FOR_WORK, ownUnmergedWork(id));
    const question = `Leave project "${name}"?\nIt will be removed from your Vostrel app and you will lose access. The shared project, conversations, and local files will not be deleted.\n${unmerged}`;
    if (!(await confirm(question.trim(), 'Leave project'))) return stay();
    const leave = () => endMembership(project).finally(stay);
    scheduleRemoval([id], `Leaving project “${name}”…`, leave, stay);
  }

  return {
    archiveChat: (chat: Conversation) => archiveChat(chat, confirm, () => takeOut(chat, false)),
    removeChat: (chat: Conversation) => attempt(CHAT_NOT_REMOVED, () => askToRemoveChat(chat)),
    archiveProjectChats: (project: Project) =>
      attempt(CHATS_NOT_ARCHIVED, () => archiveChats(project)),
    removeProject: (project: Project) =>
      attempt(PROJECT_NOT_REMOVED, () => askToRemoveProject(project)),
    leaveProject,
  };
}
