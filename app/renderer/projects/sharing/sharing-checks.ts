/*
 * Finds out whether projects can be shared, asking the service only when the project's own data
 * doesn't settle it. SharingChecks first looks at those fields, then at a recent result, and
 * finally refreshes the local checkout and reads the project again. Simultaneous checks of one
 * project share a single request, and running publishes the ids of projects being checked.
 */
import { SharedFlights } from '../../../../base/common/single-flight';
import { cloudApi } from '../../services/cloud/cloud-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { Project } from '../../services/cloud/projects/project';
import { refreshProjectCheckout } from '../../services/placement/refresh-project-checkout';
import { createSnapshotStore } from '../../services/snapshot-store';

/**
 * Counted from the moment the answer arrives. Failed checks are kept this long too.
 */
const KEPT_MS = 30_000;

/**
 * With “blocked” the answer is a definite no, whereas “check_failed” means that no answer was
 * obtained.
 */
export type SharingAvailability =
  | { status: 'available'; project: Project }
  | { status: 'blocked' | 'check_failed'; reason: string };

/** Returns why a project can't be shared, or null if nothing prevents it. */
export function sharingBlockedReason(project: Project): string | null {
  // Comes first, so a member is refused even if the project is marked as shareable.
  if (project.access_role === 'member') return 'Only the project owner can share this project.';
  return project.shareable || project.path
    ? null
    : 'Set up a local checkout on this device to check sharing availability.';
}

/**
 * True in exactly the cases that check can't settle from the project's own fields: an owner's
 * project with a path that isn't marked as shareable needs asking, but one without a path doesn't.
 */
export const needsSharingCheck = ({ shareable, access_role, path }: Project): boolean =>
  !shareable && access_role !== 'member' && Boolean(path);

/** Checks which projects of an account can be shared, and remembers the results for a while. */
export class SharingChecks {
  private readonly flights = new SharedFlights<SharingAvailability>();
  private readonly results = new Map<string, { until: number; result: SharingAvailability }>();
  readonly running = createSnapshotStore<ReadonlySet<string>>(new Set());

  find(projectId: string): SharingAvailability | null {
    const lastResult = this.results.get(projectId);
    // Uses a clock that changes to the system time don't affect. An expired result stays in the
    // map, unused, until the next check replaces it.
    return lastResult && lastResult.until > performance.now() ? lastResult.result : null;
  }

  /**
   * Checks whether a project can be shared. Never rejects. With `force`, the service is asked again even if there is a
   * recent result.
   */
  async check(project: Project, { force = false } = {}): Promise<SharingAvailability> {
    const reason = sharingBlockedReason(project);
    if (reason) return { status: 'blocked', reason };
    // Decided without a request, even with force.
    if (project.shareable) return { status: 'available', project };
    const recentResult = force ? null : this.find(project.id);
    return recentResult ?? this.flights.run(project.id, () => this.ask(project));
  }

  private async ask(project: Project): Promise<SharingAvailability> {
    const { id, path } = project;
    this.running.publish((ids) => new Set([...ids, id]));
    // Turning a rejection into a result keeps check from rejecting and ensures that the id is
    // removed from running below. The path is always set here, because check has already turned
    // away projects that have neither a path nor the shareable mark.
    const result = await askService(id, path ?? '').catch(
      (error): SharingAvailability => ({
        status: 'check_failed',
        reason: getFailureMessage(error, 'Could not check sharing availability. Please try again.'),
      }),
    );
    // Stored before the id leaves running, so anyone reacting to that change already finds the
    // result.
    this.results.set(id, { until: performance.now() + KEPT_MS, result });
    this.running.publish((ids) => new Set([...ids].filter((other) => other !== id)));
    return result;
  }
}

async function askService(id: string, path: string): Promise<SharingAvailability> {
  // Must finish before the project is read, so that the answer reflects the refreshed checkout.
  await refreshProjectCheckout(id, path);
  const project = await cloudApi.getProject(id, { fresh: true });
  return project.shareable
    ? { status: 'available', project }
    : { status: 'blocked', reason: 'Sharing is not available for this project.' };
}
