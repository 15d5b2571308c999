import { hasText } from '../../../../../base/common/non-empty-text';
import { readRealPathAndInode } from '../files/trusted-project-root';
import type { ProjectRootRegistry, RememberOptions } from './project-root-registry';

export interface TrustConditions {
  registry: ProjectRootRegistry;
  generation?: number;
  isCurrentAccount?: () => boolean;
  isRegistrationAllowed?: () => boolean;
}

export const returnTrue = () => true;

/** Returns a function that checks whether an operation may still make folders trusted. Call it after each `await`. */
export function createFolderTrustCheck({
  registry,
  generation = registry.generation(),
  isCurrentAccount = returnTrue,
  isRegistrationAllowed = returnTrue,
}: TrustConditions): () => boolean {
  return () =>
    registry.generation() === generation && isCurrentAccount() && isRegistrationAllowed();
}

/**
 * Trusts a folder that the user has chosen, created or authorized. Does nothing if the user's access to projects has
 * changed since `generation` was read, for example because the user has left a project.
 */
export async function rememberProjectRootUnderCleanupGuard(
  path: unknown,
  {
    registry,
    isRegistrationAllowed,
    generation = registry.generation(),
    approval,
  }: RememberOptions & {
    registry: ProjectRootRegistry;
    isRegistrationAllowed: () => boolean;
  },
): Promise<boolean> {
  if (!hasText(path) || !isRegistrationAllowed()) return false;
  // `root` includes the folder's inode, so `remember` can reject a different folder that has since taken its place.
  const root = approval ? approval.root : readRealPathAndInode(path);
  if (!root) return false;
  const isCurrent = () => isRegistrationAllowed() && (approval?.isCurrent() ?? true);
  return registry.remember(path, { generation, approval: { root, isCurrent } });
}
