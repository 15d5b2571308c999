/** A project as the signed-in user sees it on this computer. */
export interface Project {
  /** `proj_` followed by 12 lowercase hexadecimal digits. */
  id: string;
  name: string;
  /** The project's folder on this computer, if one is connected. */
  path?: string | null;
  access_role?: 'owner' | 'member';
  shareable: boolean;
  /** Whether the owner's computer, on which new chats would run, is unavailable. */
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

/** Returns the project's name for a list. If another project has the same name, adds the name of the parent folder. */
export function getDistinctProjectName(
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
