import type { ProjectRole } from '../service-module';
import type { Checkout } from './checkout-store';
import type { ProjectRow } from './project-store';

interface ProjectView {
  role: ProjectRole;
  conversationCount: number;
  /** Whether the request identifies the computer from which it was sent. */
  deviceKnown: boolean;
  /** The caller's checkout of the project on the computer that sends the request. */
  checkout: Checkout | null;
  /** Whether one of the owner's computers has the project's files. */
  ownerHasFiles: boolean;
  /** Whether the caller's chats run on the project owner's computer, and that computer is disconnected. */
  isHostAway: boolean;
}

export const repositoryName = (project: ProjectRow): string | null =>
  project.repository ? JSON.parse(project.repository).repository_full_name : null;

/**
 * Creates the data about a project that is sent to the application. Some fields depend on the user's role and computer.
 */
export function createProjectRecord(project: ProjectRow, view: ProjectView) {
  const { role, checkout } = view;
  const repository = repositoryName(project);
  const missingHere = view.deviceKnown && checkout === null;
  // The owner has chosen GitHub, but hasn't created the repository yet. The window offers to create it before anything
  // else.
  const awaitsRepository = project.source_provider === 'github' && !repository;
  return {
    id: project.id,
    name: project.name,
    path: checkout?.local_path ?? null,
    access_role: role,
    shareable: view.ownerHasFiles && !awaitsRepository,
    is_host_away: view.isHostAway,
    checkout_binding_id: checkout?.id ?? null,
    repository_full_name: repository,
    repository_link_status: repository ? 'linked' : null,
    source_provider: project.source_provider,
    custody_state: repository ? 'local_only' : 'managed',
    project_origin: project.project_origin,
    foundation_exception: project.foundation_exception
      ? JSON.parse(project.foundation_exception)
      : null,
    gradient: project.gradient ?? 1,
    icon: project.icon ?? 'folder',
    can_download_project: missingHere && repository !== null,
    // Without a repository, it can't be checked that a folder contains this project. In that case, only the owner may
    // link a folder.
    can_link_existing_folder: missingHere && (repository !== null || role === 'owner'),
    conversation_count: view.conversationCount,
    created_at: project.created_at,
    updated_at: project.updated_at,
  };
}
