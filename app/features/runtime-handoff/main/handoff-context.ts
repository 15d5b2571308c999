import { isRecord } from '../../../../base/common/is-record';
import type { SourceStorageProvider } from '../../project-source/contract/custody';
import { getHandoffApiPath } from './call-handoff-service';

/**
 * Requests a path of the cloud service, and returns the parsed response. Throws an error with a message for the user.
 */
export type ReadRoute = (path: string) => Promise<Record<string, unknown> | null>;

interface HandoffProject {
  id: string;
  name: string | null;
  repository_full_name: string | null;
  source_provider: SourceStorageProvider | null;
}

/** Data from the cloud service that is needed to move a chat between this computer and the cloud. */
export interface HandoffContext {
  /** Null if the cloud service doesn't return it. */
  userId: string | null;
  projectId: string;
  baseBranch: string | null;
  project: HandoffProject;
}

const NOT_VERIFIED = 'Could not verify this chat project. Refresh and retry.';

const isTextOrNothing = (value: unknown): value is string | null | undefined =>
  value === undefined || value === null || typeof value === 'string';

/** Returns the project from a response of the cloud service, or null if the data is invalid. */
function readProject(value: unknown): HandoffProject | null {
  if (!isRecord(value)) return null;
  const { id, name, repository_full_name, source_provider } = value;
  const isProvider =
    source_provider === undefined ||
    source_provider === null ||
    source_provider === 'vostrel' ||
    source_provider === 'github';
  if (typeof id !== 'string' || !id || !isTextOrNothing(name)) return null;
  if (!isTextOrNothing(repository_full_name) || !isProvider) return null;
  return {
    id,
    name: name ?? null,
    repository_full_name: repository_full_name ?? null,
    source_provider: source_provider ?? null,
  };
}

async function readCompactContext(read: ReadRoute, conversationId: string) {
  const answer = (await read(`${getHandoffApiPath(conversationId)}/preparation-context`)) ?? {};
  const { user_id: userId, base_branch: baseBranch } = answer;
  const project = readProject(answer.project);
  if (typeof userId !== 'string' || !userId || !project?.name || !isTextOrNothing(baseBranch)) {
    throw new Error(NOT_VERIFIED);
  }
  return { userId, projectId: project.id, baseBranch: baseBranch ?? null, project };
}

/** Returns the base branch, null if there is none, or undefined if the metadata is invalid. */
function readBaseBranch(metadata: unknown): string | null | undefined {
  if (metadata === undefined || metadata === null) return null;
  const git = isRecord(metadata) ? metadata.git : false;
  if (git === undefined || git === null) return null;
  const branch = isRecord(git) ? git.base_branch : false;
  return isTextOrNothing(branch) ? (branch ?? null) : undefined;
}

interface ContextRequest {
  /** Whether to read all data with a single request. Not every cloud service supports this. */
  isCompact: boolean;
  /** The ID of the project, if it is known. The project is then read at the same time as the conversation. */
  knownProjectId?: string;
}

/** Requests the project and base branch of a chat. Throws an error if the chat has no project. */
export async function readHandoffContext(
  read: ReadRoute,
  conversationId: string,
  { isCompact, knownProjectId }: ContextRequest,
): Promise<HandoffContext> {
  if (isCompact) return readCompactContext(read, conversationId);
  const projectPath = (id: string) => `/projects/${encodeURIComponent(id)}`;
  // If the project's ID is already known, requests the project and the conversation at the same time.
  const [conversation, knownProject] = await Promise.all([
    read(`/chat/conversations/${encodeURIComponent(conversationId)}`),
    knownProjectId === undefined ? null : read(projectPath(knownProjectId)),
  ]);
  const projectId = conversation?.project_id;
  const baseBranch = readBaseBranch(conversation?.metadata);
  if (typeof projectId !== 'string' || baseBranch === undefined) {
    throw new Error('Select a project before continuing in cloud.');
  }
  const project = readProject(knownProject ?? (await read(projectPath(projectId))));
  if (!project) throw new Error(NOT_VERIFIED);
  return { userId: null, projectId, baseBranch, project };
}

/** Returns the project's git host, or the one that the user chose if the project has none. */
export const projectSourceProvider = (
  { source_provider }: HandoffProject,
  choice: SourceStorageProvider,
): SourceStorageProvider => source_provider ?? choice;
