import { replaceEqualDeep } from '@tanstack/react-query';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Project } from '../../services/cloud/projects/project';
import { createSnapshotStore } from '../../services/snapshot-store';
import { createFreshRuns } from './fresh-runs';
import { notingCopies } from './noting-copies';

export interface HeldProjects {
  projects: Project[];
  isLoading: boolean;
  projectsLoadFailed: boolean;
}

/** What happened to a project here; null where it was removed. */
interface LocalChange {
  at: number;
  project: Project | null;
}

/** The list as it was read, but for what has changed here since that read began. */
export function reconcileProjects(
  read: readonly Project[],
  changes: ReadonlyMap<string, LocalChange>,
  readAt: number,
): Project[] {
  const newer = new Map([...changes].filter(([, { at }]) => at > readAt));
  const known = new Set(read.map(({ id }) => id));
  const added = [...newer].flatMap(([id, { project }]) => (known.has(id) ? [] : (project ?? [])));
  const listed = read.flatMap((project) => {
    const change = newer.get(project.id);
    return change ? (change.project ?? []) : project;
  });
  return [...listed, ...added];
}

export function createProjectList() {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<HeldProjects>({
    projects: [],
    isLoading: true,
    projectsLoadFailed: false,
  });
  const changes = new Map<string, LocalChange>();
  let clock = 0;

  const take = (change: (projects: Project[]) => Project[]) =>
    publish((held) => {
      const projects = change(held.projects);
      return projects === held.projects ? held : { ...held, projects };
    });

  const reads = createFreshRuns(async () => {
    const readAt = clock;
    try {
      const { answer, isCopy } = await notingCopies(/^\/projects\?/, cloudApi.listProjects);
      // A saved list may be older than anything that has happened here.
      const read = reconcileProjects(answer, changes, isCopy ? 0 : readAt);
      publish(({ projects }) => ({
        projects: replaceEqualDeep(projects, read) as Project[],
        isLoading: false,
        projectsLoadFailed: false,
      }));
    } catch (error) {
      console.error('Failed to load projects:', error);
      publish((held) => ({ ...held, isLoading: false, projectsLoadFailed: true }));
    }
  });

  return {
    getSnapshot,
    subscribe,

    loadProjects: ({ fresh = false } = {}): Promise<void> => (fresh ? reads.fresh() : reads.any()),

    updateLinkedProject(project: Project): void {
      changes.set(project.id, { at: ++clock, project });
      take((projects) =>
        projects.some(({ id }) => id === project.id)
          ? projects.map((held) => (held.id === project.id ? project : held))
          : [...projects, project],
      );
    },

    removeProject(projectId: string): void {
      changes.set(projectId, { at: ++clock, project: null });
      take((projects) => projects.filter(({ id }) => id !== projectId));
    },

    setCounts(counts: Readonly<Record<string, number>>): void {
      take((projects) => {
        const isKnown = projects.every(
          ({ id, conversation_count }) => (counts[id] ?? conversation_count) === conversation_count,
        );
        if (isKnown) return projects;
        return projects.map((project) =>
          (counts[project.id] ?? project.conversation_count) === project.conversation_count
            ? project
            : { ...project, conversation_count: counts[project.id] },
        );
      });
    },
  };
}
