import { hasText } from '../../../../../base/common/non-empty-text';
import { readProjectRoot } from '../files/trusted-project-root';
import type { ProjectRootRegistry, RememberOptions } from './project-root-registry';

export interface TrustConditions {
  registry: ProjectRootRegistry;
  /** The generation in which the operation began; by default the current one. */
  generation?: number;
  isCurrentAccount?: () => boolean;
  /** Returns false while the folders of a project that the account has lost are being removed. */
  isRegistrationAllowed?: () => boolean;
  isCurrent?: () => boolean;
}

export const returnTrue = () => true;

/** Returns a function that checks whether an operation may still make folders trusted. Call it after each `await`. */
export function createFolderTrustCheck({
  registry,
  generation = registry.generation(),
  isCurrentAccount = returnTrue,
  isRegistrationAllowed = returnTrue,
  isCurrent = returnTrue,
}: TrustConditions): () => boolean {
  return () =>
    registry.generation() === generation &&
    isCurrentAccount() &&
    isRegistrationAllowed() &&
    isCurrent();
}

/**
 * Trusts a folder with its current identity, even if another folder was trusted at the same path before. All code that
 * lets the user choose, create or authorize a folder uses this function.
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
  const root = approval ? approval.root : readProjectRoot(path);
  if (!root) return false;
  const isCurrent = () => isRegistrationAllowed() && (approval?.isCurrent() ?? true);
  return registry.remember(path, { generation, approval: { root, isCurrent } });
}
