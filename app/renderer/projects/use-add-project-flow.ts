/*
 * Connects an `AddProjectFlow` to React by giving it functions that find, open, link and create
 * projects. One flow lives as long as the component, while its functions read the current props
 * through `latest()`. A created project is put into the list first, and the list is then reloaded.
 * The flow is asked to resume an interrupted setup only when desktop setup isn't pending.
 */
import { useEffect, useState } from 'react';
import { useDesktopSetupStatus } from '../account/desktop-setup/desktop-setup-gate';
import { useLatest } from '../kit/use-latest';
import type { Project } from '../services/cloud/projects/project';
import { AddProjectFlow } from './add-project-flow';
import type { CreateProjectOptions } from './create-project-options';
import { linkExistingFolder } from './link-existing-folder';

interface ProjectList {
  projects: readonly Project[];
  loadProjects(options?: { fresh?: boolean }): Promise<void>;
  updateLinkedProject(project: Project): void;
}

interface ProjectCallbacks {
  /** Creates a project for a folder, and opens it. */
  onCreateProject(folderPath: string, options: CreateProjectOptions): Promise<Project>;
  onSelectProject(project: Project): void;
  onProjectUpdated(project: Project): void;
}

/** Returns the functions that add projects. `isAdding` is true until the new project is in the list. */
export function useAddProjectFlow(
  { projects, loadProjects, updateLinkedProject }: ProjectList,
  { onCreateProject, onSelectProject, onProjectUpdated }: ProjectCallbacks,
) {
  const setup = useDesktopSetupStatus();
  // A null status counts as not pending, so it doesn't block anything.
  const isDesktopSetupPending = setup !== null && setup.phase !== 'ready';
  // The flow's functions are created only once and would otherwise keep the props of the first
  // render.
  const latest = useLatest({
    projects,
    loadProjects,
    updateLinkedProject,
    onCreateProject,
    onSelectProject,
    onProjectUpdated,
    isDesktopSetupPending,
  });
  const [isAdding, setIsAdding] = useState(false);
  // The initializer runs on the first render only, so the flow keeps its state across later ones.
  const [adding] = useState(
    () =>
      new AddProjectFlow({
        // Paths are compared as exact strings, so the same folder written differently isn't found.
        findProjectIn: (folderPath) => latest().projects.find(({ path }) => path === folderPath),
        openProject: (project) => latest().onSelectProject(project),
        async followProject(project, folderPath) {
          const followed = await linkExistingFolder(
            project,
            {
              projects: () => latest().projects,
              onProjectUpdated(linkedProject) {
                latest().updateLinkedProject(linkedProject);
                latest().onProjectUpdated(linkedProject);
              },
            },
            folderPath,
          );
          // Null means that the folder wasn't linked. Nothing is opened then, and the flow gets
          // false.
          if (followed) latest().onSelectProject(followed);
          return followed !== null;
        },
        async createProject(folderPath, options) {
          setIsAdding(true);
          try {
            const project = await latest().onCreateProject(folderPath, options);
            latest().updateLinkedProject(project);
            return project;
          } finally {
            // Runs after a failure as well. The flow receives the project or the error only after
            // this reload, and `isAdding` stays true until then.
            await latest().loadProjects({ fresh: true });
            setIsAdding(false);
          }
        },
        isDesktopSetupPending: () => latest().isDesktopSetupPending,
      }),
  );
  useEffect(() => {
    // Runs on mounting if nothing is pending, otherwise as soon as desktop setup becomes ready.
    if (!isDesktopSetupPending) void adding.resumeSetup();
  }, [adding, isDesktopSetupPending]);
  return { adding, isAdding, isDesktopSetupPending };
}
