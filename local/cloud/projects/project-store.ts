import { randomBytes, randomUUID } from 'node:crypto';
import type Database from 'libsql';
import type { ProjectRole } from '../area';
import { createStatements } from '../statements';

export interface ProjectRow {
  id: string;
  name: string;
  project_origin: 'new' | 'imported';
  source_provider: 'vostrel' | 'github' | null;
  /** JSON of the repository's identity. */
  repository: string | null;
  gradient: number | null;
  icon: string | null;
  /** JSON of the exception. */
  foundation_exception: string | null;
  created_at: string;
  updated_at: string;
}

/** A folder on one of a user's computers, as the desktop describes it. */
export interface CheckoutFacts {
  device_id: string;
  local_path: string;
  realpath_key: string;
  git_remote_fingerprint: string;
  git_root_fingerprint: string;
  checkout_kind: string;
  origin_runtime_id: string | null;
}

export interface Checkout extends CheckoutFacts {
  id: string;
  project_id: string;
  account_id: string;
}

export interface Device {
  device_id: string;
  name: string | null;
  origin_runtime_id: string | null;
  runtime_generation: number | null;
}

export interface ProjectInvitationRow {
  id: string;
  project_id: string;
  /** The name that the project has or, once answered, had then. */
  project_name: string;
  email: string;
  invited_by: string;
  status: 'pending' | 'accepted' | 'declined';
  created_at: string;
  responded_at: string | null;
}

const CHECKOUT =
  'id, project_id, account_id, device_id, local_path, realpath_key, git_remote_fingerprint, git_root_fingerprint, checkout_kind, origin_runtime_id';
const INVITATION =
  'i.id, i.project_id, coalesce(i.name_when_answered, p.name) AS project_name, i.email, i.invited_by, i.status, i.created_at, i.responded_at FROM project_invitations i JOIN projects p ON p.id = i.project_id';

export function createProjectStore(database: Database.Database, now: () => number) {
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createStatements(database);

  const read = one<ProjectRow>('SELECT * FROM projects WHERE id = ?');
  const readRole = one<{ role: ProjectRole }>(
    'SELECT role FROM project_members WHERE project_id = ? AND account_id = ?',
  );
  const insertProject = run(
    `INSERT INTO projects (id, name, project_origin, source_provider, repository, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  const updateProject = run(
    `UPDATE projects SET name = ?, gradient = ?, icon = ?, source_provider = ?, repository = ?,
       foundation_exception = ?, updated_at = ? WHERE id = ?`,
  );
  const insertMember = run(
    'INSERT INTO project_members (project_id, account_id, role) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const deleteMember = run('DELETE FROM project_members WHERE project_id = ? AND account_id = ?');
  const deleteCheckouts = run('DELETE FROM checkouts WHERE project_id = ? AND account_id = ?');
  const upsertDevice = run(
    `INSERT INTO devices (account_id, device_id, name, platform, origin_runtime_id, runtime_generation)
     VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (account_id, device_id) DO UPDATE SET name = excluded.name, platform = excluded.platform,
       origin_runtime_id = excluded.origin_runtime_id, runtime_generation = excluded.runtime_generation`,
  );
  const noteRuntime = run(
    `INSERT INTO devices (account_id, device_id, origin_runtime_id) VALUES (?, ?, ?)
     ON CONFLICT (account_id, device_id) DO UPDATE SET origin_runtime_id = excluded.origin_runtime_id`,
  );
  const upsertCheckout = one<Checkout>(
    `INSERT INTO checkouts (id, project_id, account_id, device_id, local_path, realpath_key,
       git_remote_fingerprint, git_root_fingerprint, checkout_kind, origin_runtime_id, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (account_id, device_id, realpath_key) DO UPDATE SET local_path = excluded.local_path,
       git_remote_fingerprint = excluded.git_remote_fingerprint,
       git_root_fingerprint = excluded.git_root_fingerprint, checkout_kind = excluded.checkout_kind,
       origin_runtime_id = excluded.origin_runtime_id, updated_at = excluded.updated_at
     RETURNING ${CHECKOUT}`,
  );
  const insertInvitation = run(
    `INSERT INTO project_invitations (id, project_id, email, invited_by, status, created_at)
     VALUES (?, ?, ?, ?, 'pending', ?)`,
  );
  const respond = run(
    `UPDATE project_invitations SET status = ?, responded_at = ?,
       name_when_answered = (SELECT name FROM projects WHERE id = project_id)
     WHERE id = ? AND status = 'pending'`,
  );

  return {
    project: read,
    role: (accountId: string, projectId: string) => readRole(projectId, accountId)?.role ?? null,
    projectsOf: all<ProjectRow>(
      `SELECT p.* FROM projects p JOIN project_members m ON m.project_id = p.id
       WHERE m.account_id = ? ORDER BY p.created_at DESC, p.id`,
    ),

    create(
      ownerId: string,
      project: Pick<ProjectRow, 'name' | 'project_origin' | 'source_provider' | 'repository'>,
    ): string {
      const id = `proj_${randomBytes(6).toString('hex')}`;
      const { name, project_origin, source_provider, repository } = project;
      insertProject(id, name, project_origin, source_provider, repository, time(), time());
      insertMember(id, ownerId, 'owner');
      return id;
    },

    update(id: string, changes: Partial<ProjectRow>): void {
      const before = read(id);
      if (!before) return;
      const next = { ...before, ...changes };
      updateProject(
        next.name,
        next.gradient,
        next.icon,
        next.source_provider,
        next.repository,
        next.foundation_exception,
        time(),
        id,
      );
    },

    delete: run('DELETE FROM projects WHERE id = ?'),

    members: all<{ account_id: string; role: ProjectRole }>(
      "SELECT account_id, role FROM project_members WHERE project_id = ? ORDER BY role = 'owner' DESC, rowid",
    ),
    /** Takes the membership and the folders that came with it. */
    removeMember(projectId: string, accountId: string): void {
      deleteMember(projectId, accountId);
      deleteCheckouts(projectId, accountId);
    },

    invite(projectId: string, email: string, invitedBy: string): string {
      const id = `inv_${randomUUID()}`;
      insertInvitation(id, projectId, email, invitedBy, time());
      return id;
    },
    invitation: one<ProjectInvitationRow>(`SELECT ${INVITATION} WHERE i.id = ?`),
    pendingInvitationsOf: all<ProjectInvitationRow>(
      `SELECT ${INVITATION} WHERE i.project_id = ? AND i.status = 'pending' ORDER BY i.created_at`,
    ),
    invitationsFor: all<ProjectInvitationRow>(
      `SELECT ${INVITATION} WHERE i.email = ? ORDER BY i.created_at DESC`,
    ),
    /** Answers an invitation, which makes its acceptor a member; false when it was answered before. */
    respond: (
      invitation: ProjectInvitationRow,
      accountId: string,
      status: 'accepted' | 'declined',
    ): boolean =>
      database.transaction(() => {
        if (respond(status, time(), invitation.id) === 0) return false;
        if (status === 'accepted') insertMember(invitation.project_id, accountId, 'member');
        return true;
      })(),
    revokeInvitation: run(
      "DELETE FROM project_invitations WHERE id = ? AND project_id = ? AND status = 'pending'",
    ),

    registerDevice(
      accountId: string,
      deviceId: string,
      device: {
        suggested_name: string | null;
        platform: string | null;
        origin_runtime_id: string | null;
        runtime_generation: number | null;
      },
    ): void {
      const { suggested_name, platform, origin_runtime_id, runtime_generation } = device;
      upsertDevice(
        accountId,
        deviceId,
        suggested_name,
        platform,
        origin_runtime_id,
        runtime_generation,
      );
    },
    device: one<Device>(
      'SELECT device_id, name, origin_runtime_id, runtime_generation FROM devices WHERE account_id = ? AND device_id = ?',
    ),
    deviceOfRuntime: one<Device>(
      'SELECT device_id, name, origin_runtime_id, runtime_generation FROM devices WHERE account_id = ? AND origin_runtime_id = ?',
    ),

    /** Connects a folder with a project; a folder that the project already has is described anew. */
    saveCheckout(accountId: string, projectId: string, facts: CheckoutFacts): Checkout {
      if (facts.origin_runtime_id) noteRuntime(accountId, facts.device_id, facts.origin_runtime_id);
      return upsertCheckout(
        `checkout_${randomBytes(12).toString('hex')}`,
        projectId,
        accountId,
        facts.device_id,
        facts.local_path,
        facts.realpath_key,
        facts.git_remote_fingerprint,
        facts.git_root_fingerprint,
        facts.checkout_kind,
        facts.origin_runtime_id,
        now(),
      ) as Checkout;
    },
    checkout: one<Checkout>(`SELECT ${CHECKOUT} FROM checkouts WHERE id = ?`),
    checkoutAt: one<Checkout>(
      `SELECT ${CHECKOUT} FROM checkouts WHERE account_id = ? AND device_id = ? AND realpath_key = ?`,
    ),
    checkoutsOnDevice: all<Checkout>(
      `SELECT ${CHECKOUT} FROM checkouts WHERE account_id = ? AND device_id = ? ORDER BY rowid`,
    ),
    /** A user's folders of one project, the one used last first. */
    checkoutsOf: all<Checkout>(
      `SELECT ${CHECKOUT} FROM checkouts WHERE project_id = ? AND account_id = ? ORDER BY updated_at DESC`,
    ),
    owner: one<{ account_id: string }>(
      "SELECT account_id FROM project_members WHERE project_id = ? AND role = 'owner'",
    ),
  };
}

export type ProjectStore = ReturnType<typeof createProjectStore>;
