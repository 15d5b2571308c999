import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getDistinctProjectName, type Project } from '../../services/cloud/projects/project';

export interface ArchivedGroup {
  /** Null for chats without a project. */
  projectId: string | null;
  name: string;
  chats: Conversation[];
  /** The chats that the user hosts, and can therefore unarchive. */
  restorableChats: Conversation[];
}

export const isOwnChat = ({ access_role }: Conversation) => access_role !== 'collaborator';

/** Groups chats by project. The groups are sorted by name, with chats that have no project last. */
export function groupArchivedChats(
  conversations: readonly Conversation[],
  projects: readonly Project[],
): ArchivedGroup[] {
  const names = new Map(
    projects.map((project) => [project.id, getDistinctProjectName(project, projects)]),
  );
  const groups = new Map<string | null, ArchivedGroup>();
  for (const chat of conversations) {
    const projectId = chat.project_id;
    const name = projectId ? (names.get(projectId) ?? 'Unavailable project') : 'No project';
    const group = groups.get(projectId) ?? { projectId, name, chats: [], restorableChats: [] };
    groups.set(projectId, group);
    group.chats.push(chat);
    if (isOwnChat(chat)) group.restorableChats.push(chat);
  }
  return [...groups.values()].sort(
    (a, b) =>
      Number(a.projectId === null) - Number(b.projectId === null) || a.name.localeCompare(b.name),
  );
}

export const formatChatCount = (count: number, kind = '') =>
  `${count} ${kind}${count === 1 ? 'chat' : 'chats'}`;
