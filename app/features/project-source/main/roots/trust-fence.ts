import { hasText } from '../../../../../base/common/non-empty-text';
import { readProjectRoot } from '../files/trusted-project-root';
import type { ProjectRootRegistry, RememberOptions } from './project-root-registry';

export interface TrustConditions {
  registry: ProjectRootRegistry;
  /** The generation that the step began with; by default the current one. */
  generation?: number;
  isCurrentAccount?: () => boolean;
  /** False while a lost project is being cleaned up. */
  isRegistrationAllowed?: () => boolean;
  /** Whatever else the step rests on. */
  isCurrent?: () => boolean;
}

export const always = () => true;

/** For a step that adds trust: to be asked after each of its waits. */
export function createTrustFence({
  registry,
  generation = registry.generation(),
  isCurrentAccount = always,
  isRegistrationAllowed = always,
  isCurrent = always,
}: TrustConditions): () => boolean {
  return () =>
    registry.generation() === generation &&
    isCurrentAccount() &&
    isRegistrationAllowed() &&
    isCurrent();
}

/**
 * Trusts a folder as it is now, also when another one stood in its place before. Everything that
 * picks, makes or authorises a folder goes through here.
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
