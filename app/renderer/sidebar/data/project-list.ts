/*
 * Holds the list of projects that the sidebar shows, and merges each loaded list with the changes
 * made in this window. Changes are stamped with a counter, and a read notes that counter before
 * its request starts, so the two can be ordered without the time of day. A loaded list passes
 * through `applyLaterProjectChanges` before it is published, while a local addition or removal
 * goes into `changes` and into the published state at once.
 */
import { replaceEqualDeep } from '@tanstack/react-query';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Project } from '../../services/cloud/projects/project';
import { createSnapshotStore } from '../../services/snapshot-store';
import { requestAndDetectOfflineCopy } from './detect-saved-copy';
import { createNonOverlappingRunner } from './non-overlapping-runner';

export interface ProjectListState {
  projects: Project[];
  isLoading: boolean;
  projectsLoadFailed: boolean;
}

/** A change of a project in this window. `project` is null if the project was removed. */
interface ProjectChange {
  at: number;
  project: Project | null;
}

/** Applies the changes that the user made while the projects were loading. */
export function applyLaterProjectChanges(
  loadedProjects: readonly Project[],
  changes: ReadonlyMap<string, ProjectChange>,
  projectsRequestedAt: number,
): Project[] {
  const projects: Project[] = [];
  for (const loadedProject of loadedProjects) {
    const change = changes.get(loadedProject.id);
    // A change stamped 3 wins over a response requested at 2. If the request was made at 3, the
    // response decides, because it was requested after the change.
    const isChanged = change && change.at > projectsRequestedAt;
    const project = isChanged ? change.project : loadedProject;
    // A later removal gives null here, which drops the project although the response still lists
    // it.
    if (project) projects.push(project);
  }

  // Keeps projects that were just created and that the service's response doesn't contain yet.
  const loadedIds = new Set(loadedProjects.map(({ id }) => id));
  for (const [id, { at, project }] of changes) {
    const isMissing = at > projectsRequestedAt && !loadedIds.has(id);
    if (isMissing && project) projects.push(project);
  }
  return projects;
}

export function createProjectListStore() {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<ProjectListState>({
    projects: [],
    isLoading: true,
    projectsLoadFailed: false,
  });
  const changes = new Map<string, ProjectChange>();
  let clock = 0;

  const updateProjects = (change: (projects: Project[]) => Project[]) =>
    publish((current) => {
      const projects = change(current.projects);
      return projects === current.projects ? current : { ...current, projects };
    });

  const reads = createNonOverlappingRunner(async () => {
    // Must be read before the request is awaited. Otherwise, changes made meanwhile would count as
    // older than the response and be lost.
    const readAt = clock;
    try {
      const { answer, isCopy } = await requestAndDetectOfflineCopy(
        /^\/projects\?/,
        cloudApi.listProjects,
      );
      // Stamps start at 1, so 0 applies every recorded change to a saved copy, which may be older
      // than all of them.
      const loadedProjects = applyLaterProjectChanges(answer, changes, isCopy ? 0 : readAt);
      publish(({ projects }) => ({
        projects: replaceEqualDeep(projects, loadedProjects) as Project[],
        isLoading: false,
        projectsLoadFailed: false,
      }));
    } catch (error) {
      console.error('Failed to load projects:', error);
      // The projects stay listed. The error ends here, so callers learn of it from
      // `projectsLoadFailed` and not from a rejected promise.
      publish((current) => ({ ...current, isLoading: false, projectsLoadFailed: true }));
    }
  });

  return {
    getSnapshot,
    subscribe,

    loadProjects: ({ fresh = false } = {}): Promise<void> =>
      fresh ? reads.fresh() : reads.waitForAnyRun(),

    updateLinkedProject(project: Project): void {
      changes.set(project.id, { at: ++clock, project });
      updateProjects((projects) =>
        projects.some(({ id }) => id === project.id)
          ? projects.map((existing) => (existing.id === project.id ? project : existing))
          : [...projects, project],
      );
    },

    removeProject(projectId: string): void {
      // The entry stays after the removal, so that a response still on its way can't bring the
      // project back.
      changes.set(projectId, { at: ++clock, project: null });
      updateProjects((projects) => projects.filter(({ id }) => id !== projectId));
    },

    setCounts(counts: Readonly<Record<string, number>>): void {
      updateProjects((projects) => {
        const updatedProjects = projects.map((project) => {
          // `??` lets a count of 0 through. A project without an entry keeps the count it has.
          const count = counts[project.id] ?? project.conversation_count;
          if (count === project.conversation_count) return project;
          return { ...project, conversation_count: count };
        });
        const isSame = updatedProjects.every((project, index) => project === projects[index]);
        return isSame ? projects : updatedProjects;
      });
    },
  };
}
