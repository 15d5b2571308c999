/** A project as the cloud service tells it to this account on this computer. */
export interface Project {
  /** "proj_" and 12 lower-case hexadecimal digits. */
  id: string;
  name: string;
  /** The folder on this computer, when one is linked. */
  path?: string | null;
  access_role?: 'owner' | 'member';
  shareable: boolean;
  /** The user's chats work on the owner's computer, which is not there now. */
  is_host_away?: boolean;
  checkout_binding_id?: string | null;
  repository_full_name?: string | null;
  source_provider?: string | null;
  project_origin: 'new' | 'imported';
  can_download_project?: boolean;
  can_link_existing_folder?: boolean;
  conversation_count?: number;
  gradient?: number | null;
  icon?: string | null;
  foundation_exception: unknown;
  created_at?: string;
  updated_at?: string;
  [field: string]: unknown;
}

export type ReceivedProject = Omit<
  Project,
  'project_origin' | 'shareable' | 'foundation_exception'
>;

export function normalizeProject(project: ReceivedProject): Project {
  return {
    ...(project as Project),
    project_origin: project.project_origin === 'new' ? 'new' : 'imported',
    foundation_exception: project.foundation_exception ?? null,
    shareable: project.shareable === true,
  };
}

/** How a list names it: with the folder around its own where another project has the same name. */
export function nameAmong(
  { id, name, path }: Project,
  projects: Iterable<Project | null | undefined>,
): string {
  for (const other of projects) {
    if (!other || other.id === id || other.name !== name) continue;
    const folder = path?.split(/[\\/]/).at(-2);
    return folder ? `${name} (${folder})` : name;
  }
  return name;
}
