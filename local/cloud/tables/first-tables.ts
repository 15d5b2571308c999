/**
 * The tables of the first version. Don't change them here, but add a new migration step. A database of an early build
 * may already contain some of them.
 */
export const FIRST_TABLES = `
  CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY,
    profile TEXT NOT NULL UNIQUE,
    primary_email TEXT NOT NULL UNIQUE,
    display_name TEXT,
    avatar_url TEXT,
    profession TEXT
  );
  CREATE TABLE IF NOT EXISTS login_methods (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    provider TEXT NOT NULL,
    linked_at TEXT NOT NULL,
    PRIMARY KEY (account_id, provider)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS sign_in_sessions (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    started_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS refresh_tokens (
    digest TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sign_in_sessions (id) ON DELETE CASCADE,
    predecessor TEXT,
    expires_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS refresh_tokens_by_session ON refresh_tokens (session_id);

  CREATE TABLE IF NOT EXISTS projects (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    project_origin TEXT NOT NULL,
    source_provider TEXT,
    repository TEXT,
    gradient INTEGER,
    icon TEXT,
    foundation_exception TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS project_members (
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    role TEXT NOT NULL,
    PRIMARY KEY (project_id, account_id)
  );
  CREATE INDEX IF NOT EXISTS project_members_by_account ON project_members (account_id);
  CREATE TABLE IF NOT EXISTS project_invitations (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    email TEXT NOT NULL,
    invited_by TEXT NOT NULL REFERENCES accounts (id),
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    responded_at TEXT
  );
  CREATE INDEX IF NOT EXISTS project_invitations_by_email ON project_invitations (email);
  CREATE TABLE IF NOT EXISTS devices (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    device_id TEXT NOT NULL,
    name TEXT,
    platform TEXT,
    origin_runtime_id TEXT,
    runtime_generation INTEGER,
    PRIMARY KEY (account_id, device_id)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS checkouts (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    device_id TEXT NOT NULL,
    local_path TEXT NOT NULL,
    realpath_key TEXT NOT NULL,
    git_remote_fingerprint TEXT NOT NULL,
    git_root_fingerprint TEXT NOT NULL,
    checkout_kind TEXT NOT NULL,
    origin_runtime_id TEXT,
    updated_at INTEGER NOT NULL,
    UNIQUE (account_id, device_id, realpath_key)
  );
  CREATE INDEX IF NOT EXISTS checkouts_by_project ON checkouts (project_id, account_id);

  CREATE TABLE IF NOT EXISTS conversations (
    id TEXT PRIMARY KEY,
    project_id TEXT REFERENCES projects (id),
    host_id TEXT NOT NULL REFERENCES accounts (id),
    host_device_id TEXT,
    execution_binding_id TEXT,
    title TEXT,
    status TEXT NOT NULL,
    model_selection TEXT,
    default_coding_executor TEXT,
    permission_mode TEXT NOT NULL,
    metadata TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS conversations_by_project ON conversations (project_id);
  CREATE TABLE IF NOT EXISTS conversation_collaborators (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    UNIQUE (conversation_id, account_id)
  );
  CREATE TABLE IF NOT EXISTS conversation_pins (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    scope TEXT NOT NULL,
    PRIMARY KEY (account_id, conversation_id, scope)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS share_links (
    conversation_id TEXT PRIMARY KEY REFERENCES conversations (id) ON DELETE CASCADE,
    seed TEXT NOT NULL,
    token_digest TEXT NOT NULL UNIQUE
  );
  CREATE TABLE IF NOT EXISTS invite_allowlist (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    email TEXT NOT NULL,
    UNIQUE (conversation_id, email)
  );
  CREATE TABLE IF NOT EXISTS invitation_emails (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    email TEXT NOT NULL,
    message TEXT,
    delivered INTEGER NOT NULL,
    resend_available_at TEXT NOT NULL,
    UNIQUE (conversation_id, email)
  );
  CREATE TABLE IF NOT EXISTS invitation_requests (
    account_id TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    answer TEXT NOT NULL,
    asked_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, idempotency_key)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS conversation_actors (
    conversation_id TEXT PRIMARY KEY,
    revision INTEGER NOT NULL,
    last_actor_sequence INTEGER NOT NULL,
    last_execution_sequence INTEGER NOT NULL,
    stopping INTEGER NOT NULL,
    last_prompt TEXT,
    last_message_at TEXT,
    context_usage TEXT
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS conversation_commands (
    conversation_id TEXT NOT NULL,
    command_id TEXT NOT NULL,
    actor_sequence INTEGER NOT NULL,
    execution_sequence INTEGER,
    state TEXT NOT NULL,
    published INTEGER NOT NULL,
    delivered_to TEXT,
    user_message_id TEXT NOT NULL,
    assistant_message_id TEXT NOT NULL,
    prompt TEXT NOT NULL,
    answer TEXT,
    record TEXT NOT NULL,
    snapshot TEXT,
    PRIMARY KEY (conversation_id, command_id)
  );
  CREATE INDEX IF NOT EXISTS conversation_commands_by_execution
    ON conversation_commands (conversation_id, execution_sequence);
  CREATE INDEX IF NOT EXISTS conversation_commands_by_acceptance
    ON conversation_commands (conversation_id, actor_sequence);
  CREATE INDEX IF NOT EXISTS conversation_commands_at_work
    ON conversation_commands (conversation_id) WHERE state IN ('pending', 'processing');

  CREATE TABLE IF NOT EXISTS runtime_generations (
    user_id TEXT NOT NULL,
    origin_runtime_id TEXT NOT NULL,
    generation INTEGER NOT NULL,
    PRIMARY KEY (user_id, origin_runtime_id)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS attachments (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL,
    uploaded_by TEXT NOT NULL,
    filename TEXT NOT NULL,
    size INTEGER NOT NULL,
    mime_type TEXT NOT NULL,
    content_hash TEXT NOT NULL,
    status TEXT NOT NULL,
    uploaded_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS attachments_by_conversation ON attachments (conversation_id);

  CREATE TABLE IF NOT EXISTS account_preferences (
    account_id TEXT PRIMARY KEY REFERENCES accounts (id),
    preferences TEXT NOT NULL
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS personas (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    source TEXT NOT NULL,
    cloned_from TEXT,
    form TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS personas_by_account ON personas (account_id);
  CREATE TABLE IF NOT EXISTS disabled_personas (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    persona_id TEXT NOT NULL,
    PRIMARY KEY (account_id, persona_id)
  ) WITHOUT ROWID;
`;
