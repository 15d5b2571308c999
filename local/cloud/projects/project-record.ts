import type { ProjectRole } from '../service-module';
import type { Checkout } from './checkout-store';
import type { ProjectRow } from './project-store';

interface ProjectView {
  role: ProjectRole;
  conversationCount: number;
  /** Whether the request named the computer that it comes from. */
  deviceKnown: boolean;
  /** The caller's folder of the project on that computer. */
  checkout: Checkout | null;
  /** Whether some computer of the owner holds the project's files. */
  ownerHasFiles: boolean;
  /** The caller's chats work on the owner's desktop, which is not there now. */
  isHostAway: boolean;
}

export const repositoryName = (project: ProjectRow): string | null =>
  project.repository ? JSON.parse(project.repository).repository_full_name : null;

/** A project as one member sees it on one computer. */
export function createProjectRecord(project: ProjectRow, view: ProjectView) {
  const { role, checkout } = view;
  const repository = repositoryName(project);
  const missingHere = view.deviceKnown && checkout === null;
  // The owner asked for a repository that is not there yet: the window offers to make it first.
  const awaitsRepository = project.source_provider === 'github' && !repository;
  return {
    id: project.id,
    name: project.name,
    path: checkout?.local_path ?? null,
    access_role: role,
    // Members without files of their own work on the owner's desktop.
    shareable: view.ownerHasFiles && !awaitsRepository,
    is_host_away: view.isHostAway,
    checkout_binding_id: checkout?.id ?? null,
    repository_full_name: repository,
    repository_link_status: repository ? 'linked' : null,
    source_provider: project.source_provider,
    // Vostrel Git takes whatever has no other home.
    custody_state: repository ? 'local_only' : 'managed',
    project_origin: project.project_origin,
    foundation_exception: project.foundation_exception
      ? JSON.parse(project.foundation_exception)
      : null,
    gradient: project.gradient ?? 1,
    icon: project.icon ?? 'folder',
    can_download_project: missingHere && repository !== null,
    // A folder that no repository vouches for is the owner's to choose.
    can_link_existing_folder: missingHere && (repository !== null || role === 'owner'),
    conversation_count: view.conversationCount,
    created_at: project.created_at,
    updated_at: project.updated_at,
  };
}
