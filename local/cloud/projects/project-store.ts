/*
 * Reads and writes projects, their members and their invitations in the database. The statements
 * are prepared once, when the store is created, and the returned object combines them with the
 * methods of the checkout store. Methods that need several writes or a merge are built from the
 * private statements, and the others are the statements themselves. Rules about who may do what
 * are left to the callers, apart from the condition that an invitation can be answered or revoked
 * only while it is pending.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type Database from 'libsql';
import type { ProjectRole } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import { createCheckoutStore } from './checkout-store';

export interface ProjectRow {
  id: string;
  name: string;
  project_origin: 'new' | 'imported';
  /**
   * Null if no provider was chosen, as for an imported project without a repository.
   */
  source_provider: 'vostrel' | 'github' | null;
  /** The repository's identity, such as its host and name, in JSON. */
  repository: string | null;
  /**
   * Not written when a project is created. While it is null, the application is sent 1.
   */
  gradient: number | null;
  /**
   * Like the gradient, this is set by a later update. While it is null, the application is sent
   * 'folder'.
   */
  icon: string | null;
  /** In JSON. */
  foundation_exception: string | null;
  created_at: string;
  updated_at: string;
}

export interface ProjectInvitationRow {
  id: string;
  project_id: string;
  /**
   * The project's current name while the invitation is pending, and afterwards the name it had
   * when the invitation was answered.
   */
  project_name: string;
  email: string;
  invited_by: string;
  status: 'pending' | 'accepted' | 'declined';
  created_at: string;
  responded_at: string | null;
}

/**
 * The columns and the join shared by the queries for invitations, to be placed between SELECT and
 * WHERE. The saved name comes first, so a person who has left a project doesn't learn its later
 * names. Because of the inner join, an invitation without a project isn't returned.
 */
const INVITATION =
  'i.id, i.project_id, coalesce(i.name_when_answered, p.name) AS project_name, i.email, i.invited_by, i.status, i.created_at, i.responded_at FROM project_invitations i JOIN projects p ON p.id = i.project_id';

export function createProjectStore(database: Database.Database, now: () => number) {
  // These texts are all in UTC and have the same format, so sorting them as text also sorts them
  // by time.
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createPreparedStatementFactory(database);
  const checkouts = createCheckoutStore(database, now);

  const read = one<ProjectRow>('SELECT * FROM projects WHERE id = ?');
  const readRole = one<{ role: ProjectRole }>(
    'SELECT role FROM project_members WHERE project_id = ? AND account_id = ?',
  );
  const insertProject = run(
    `INSERT INTO projects (id, name, project_origin, source_provider, repository, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  // Writes all of these columns each time, so the caller has to supply the unchanged values too.
  const updateProject = run(
    `UPDATE projects SET name = ?, gradient = ?, icon = ?, source_provider = ?, repository = ?,
       foundation_exception = ?, updated_at = ? WHERE id = ?`,
  );
  // If the membership already exists, it stays as it is. Accepting an invitation therefore can't
  // turn an owner into a member.
  const insertMember = run(
    'INSERT INTO project_members (project_id, account_id, role) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const deleteMember = run('DELETE FROM project_members WHERE project_id = ? AND account_id = ?');
  const insertInvitation = run(
    `INSERT INTO project_invitations (id, project_id, email, invited_by, status, created_at)
     VALUES (?, ?, ?, ?, 'pending', ?)`,
  );
  // The condition on the status lets only the first answer change the row; a second one changes 0
  // rows. The project's name is copied in the same statement.
  const respond = run(
    `UPDATE project_invitations SET status = ?, responded_at = ?,
       name_when_answered = (SELECT name FROM projects WHERE id = project_id)
     WHERE id = ? AND status = 'pending'`,
  );

  return {
    ...checkouts,

    project: read,
    // Takes the account first, while the statement takes the project first. Both are strings, so
    // the compiler doesn't notice if they are swapped.
    role: (accountId: string, projectId: string) => readRole(projectId, accountId)?.role ?? null,
    projectsOf: all<ProjectRow>(
      `SELECT p.* FROM projects p JOIN project_members m ON m.project_id = p.id
       WHERE m.account_id = ? ORDER BY p.created_at DESC, p.id`,
    ),

    // The two inserts have no transaction of their own. The caller has to supply one, or a failure
    // could leave a project without an owner.
    create(
      ownerId: string,
      project: Pick<ProjectRow, 'name' | 'project_origin' | 'source_provider' | 'repository'>,
    ): string {
      // Six random bytes give 12 hexadecimal digits after the prefix.
      const id = `proj_${randomBytes(6).toString('hex')}`;
      const { name, project_origin, source_provider, repository } = project;
      insertProject(id, name, project_origin, source_provider, repository, time(), time());
      insertMember(id, ownerId, 'owner');
      return id;
    },

    // Changes the given fields and keeps the others. Null clears a field, while leaving it out
    // keeps it. Other columns, such as created_at, aren't written even if they are in the changes,
    // and updated_at is set to the current time. An unknown ID does nothing.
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
    /** Deletes a membership, together with the member's checkouts. */
    removeMember(projectId: string, accountId: string): void {
      deleteMember(projectId, accountId);
      checkouts.forgetCheckouts(projectId, accountId);
    },

    // Doesn't look for an earlier invitation to the same address, so the caller has to do that
    // first.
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
    /**
     * Accepts or declines an invitation. Accepting it adds the account as a member. Returns false if the invitation was
     * already answered.
     */
    respond: (
      invitation: ProjectInvitationRow,
      accountId: string,
      status: 'accepted' | 'declined',
    ): boolean =>
      database.transaction(() => {
        // This is the prepared statement above, not the method that contains it. Zero changed rows
        // mean that the invitation was already answered or no longer exists.
        if (respond(status, time(), invitation.id) === 0) return false;
        // If this insert fails, the transaction also undoes the answer, so the invitation stays
        // pending and can be accepted later.
        if (status === 'accepted') insertMember(invitation.project_id, accountId, 'member');
        return true;
      })(),
    revokeInvitation: run(
      "DELETE FROM project_invitations WHERE id = ? AND project_id = ? AND status = 'pending'",
    ),

    owner: one<{ account_id: string }>(
      "SELECT account_id FROM project_members WHERE project_id = ? AND role = 'owner'",
    ),
  };
}

/**
 * Derived from the returned object, so a new method becomes part of the type without a separate
 * declaration.
 */
export type ProjectStore = ReturnType<typeof createProjectStore>;
