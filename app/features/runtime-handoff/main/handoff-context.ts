import { isRecord } from '../../../../base/common/is-record';
import type { SourceStorageProvider } from '../../project-source/contract/custody';
import { handoffPath } from './call-handoff-service';

/** Answers the parsed body of a route, or fails with a sentence. */
export type ReadRoute = (path: string) => Promise<Record<string, unknown> | null>;

interface HandoffProject {
  id: string;
  name: string | null;
  repository_full_name: string | null;
  source_provider: SourceStorageProvider | null;
}

/** What a move rests on, as the cloud service knows it. */
export interface HandoffContext {
  /** Null where the service doesn't say it. */
  userId: string | null;
  projectId: string;
  baseBranch: string | null;
  project: HandoffProject;
}

const NOT_VERIFIED = 'Could not verify this chat project. Refresh and retry.';

const isTextOrNothing = (value: unknown): value is string | null | undefined =>
  value === undefined || value === null || typeof value === 'string';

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
  const answer = (await read(`${handoffPath(conversationId)}/preparation-context`)) ?? {};
  const { user_id: userId, base_branch: baseBranch } = answer;
  const project = readProject(answer.project);
  if (typeof userId !== 'string' || !userId || !project?.name || !isTextOrNothing(baseBranch)) {
    throw new Error(NOT_VERIFIED);
  }
  return { userId, projectId: project.id, baseBranch: baseBranch ?? null, project };
}

/** The base branch, or undefined for a record that is none. */
function readBaseBranch(metadata: unknown): string | null | undefined {
  if (metadata === undefined || metadata === null) return null;
  const git = isRecord(metadata) ? metadata.git : false;
  if (git === undefined || git === null) return null;
  const branch = isRecord(git) ? git.base_branch : false;
  return isTextOrNothing(branch) ? (branch ?? null) : undefined;
}

interface ContextQuestion {
  /** All at once, where the cloud service can answer that. */
  isCompact: boolean;
  /** Its project is read together with the conversation. */
  knownProjectId?: string;
}

export async function readHandoffContext(
  read: ReadRoute,
  conversationId: string,
  { isCompact, knownProjectId }: ContextQuestion,
): Promise<HandoffContext> {
  if (isCompact) return readCompactContext(read, conversationId);
  const projectPath = (id: string) => `/projects/${encodeURIComponent(id)}`;
  const [conversation, known] = await Promise.all([
    read(`/chat/conversations/${encodeURIComponent(conversationId)}`),
    knownProjectId === undefined ? null : read(projectPath(knownProjectId)),
  ]);
  const projectId = conversation?.project_id;
  const baseBranch = readBaseBranch(conversation?.metadata);
  if (typeof projectId !== 'string' || baseBranch === undefined) {
    throw new Error('Select a project before continuing in cloud.');
  }
  const project = readProject(known ?? (await read(projectPath(projectId))));
  if (!project) throw new Error(NOT_VERIFIED);
  return { userId: null, projectId, baseBranch, project };
}

/** By which host a move goes: that one, or none. */
export const projectSourceProvider = (
  { source_provider }: HandoffProject,
  choice: SourceStorageProvider,
): SourceStorageProvider => source_provider ?? choice;
