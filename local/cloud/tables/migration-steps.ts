import { DELEGATIONS } from './delegations';
import { DEPLOYMENTS } from './deployments';
import { FIRST_TABLES } from './first-tables';
import { MESSAGE_INDEX } from './message-index';
import { PULL_REQUESTS } from './pull-requests';
import { TASKS } from './tasks';

/**
 * The migration steps of the database. To change tables, add your SQL at the end. Each database runs the steps that are
 * new to it, each one in a transaction. Never change a step that may already have run on someone's computer.
 */
export const MIGRATION_STEPS: string[] = [
  FIRST_TABLES,
  `ALTER TABLE project_invitations ADD COLUMN name_when_answered TEXT;
   UPDATE project_invitations SET name_when_answered = (SELECT name FROM projects WHERE id = project_id)
     WHERE status <> 'pending';`,
  MESSAGE_INDEX,
  'ALTER TABLE accounts ADD COLUMN avatar_version INTEGER NOT NULL DEFAULT 1',
  PULL_REQUESTS,
  `CREATE TABLE diagnostics_consents (
     account_id TEXT NOT NULL REFERENCES accounts (id),
     device_id TEXT NOT NULL,
     state TEXT NOT NULL,
     revision INTEGER NOT NULL,
     policy_version TEXT NOT NULL,
     consent_epoch TEXT,
     change_id TEXT NOT NULL,
     PRIMARY KEY (account_id, device_id)
   ) WITHOUT ROWID`,
  DELEGATIONS,
  `CREATE TABLE github_connections (
     account_id TEXT PRIMARY KEY REFERENCES accounts (id),
     revision TEXT NOT NULL,
     client_id TEXT NOT NULL,
     github_user_id INTEGER NOT NULL,
     github_login TEXT NOT NULL,
     tokens TEXT
   ) WITHOUT ROWID`,
  TASKS,
  DEPLOYMENTS,
  `ALTER TABLE deployments ADD COLUMN environment_version INTEGER NOT NULL DEFAULT 0;
   ALTER TABLE deployments ADD COLUMN environment TEXT;
   ALTER TABLE deployments ADD COLUMN awaited_names TEXT;
   CREATE TABLE deployment_variables (
     project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
     name TEXT NOT NULL,
     PRIMARY KEY (project_id, name)
   ) WITHOUT ROWID`,
  'ALTER TABLE deployments ADD COLUMN declared_names TEXT',
  'CREATE INDEX conversation_commands_unpublished ON conversation_commands (conversation_id) WHERE published = 0',
  // Earlier versions of Vostrel selected the built-in rehearsal model for a chat if no AI provider was connected.
  // Removes this selection.
  `UPDATE conversations SET model_selection = NULL
     WHERE model_selection ->> 'model_id' = 'vostrel_rehearsal';
   UPDATE account_preferences SET preferences = json_remove(preferences, '$.default_model_selection')
     WHERE preferences ->> '$.default_model_selection.model_id' = 'vostrel_rehearsal';`,
  'ALTER TABLE conversations ADD COLUMN creator_id TEXT',
  'ALTER TABLE deployments ADD COLUMN missing TEXT',
  // Keeps the addresses of deleted projects reserved. Otherwise, a new app could read data that browsers still store
  // for the old one.
  `CREATE TABLE given_addresses (
     project_id TEXT PRIMARY KEY,
     label TEXT NOT NULL UNIQUE
   ) WITHOUT ROWID;
   INSERT INTO given_addresses SELECT project_id, label FROM deployment_addresses;
   DROP TABLE deployment_addresses;
   ALTER TABLE given_addresses RENAME TO deployment_addresses;`,
  'ALTER TABLE deployment_addresses ADD COLUMN visited_at TEXT',
  'ALTER TABLE deployments ADD COLUMN next_environment TEXT',
];
