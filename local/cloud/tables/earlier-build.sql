PRAGMA foreign_keys=OFF;
BEGIN TRANSACTION;
CREATE TABLE accounts (
    id TEXT PRIMARY KEY,
    profile TEXT NOT NULL UNIQUE,
    primary_email TEXT NOT NULL UNIQUE,
    display_name TEXT,
    avatar_url TEXT,
    profession TEXT
  );
INSERT INTO accounts VALUES('user_54b812e0bab299fff096652a','host','host@vostrel.localhost','Host',NULL,NULL);
INSERT INTO accounts VALUES('user_76ced58bc06f6817c2bfc28a','collaborator','collaborator@vostrel.localhost','Collaborator',NULL,NULL);
CREATE TABLE login_methods (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    provider TEXT NOT NULL,
    linked_at TEXT NOT NULL,
    PRIMARY KEY (account_id, provider)
  ) WITHOUT ROWID;
CREATE TABLE sign_in_sessions (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    started_at INTEGER NOT NULL
  );
INSERT INTO sign_in_sessions VALUES('session_1516d174d2c254cdea5bb026','user_54b812e0bab299fff096652a',1798016454074);
INSERT INTO sign_in_sessions VALUES('session_17928fc8a711101e17a8f814','user_76ced58bc06f6817c2bfc28a',1798016454107);
CREATE TABLE refresh_tokens (
    digest TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sign_in_sessions (id) ON DELETE CASCADE,
    predecessor TEXT,
    expires_at INTEGER NOT NULL
  );
INSERT INTO refresh_tokens VALUES('ualZfmNYNwo3NZhyN01C1kQby_4EJ8bFf55br_vmvv8','session_1516d174d2c254cdea5bb026',NULL,1805792454074);
INSERT INTO refresh_tokens VALUES('e7W08nVOqGcashfLApeY43hBeAT2oThuQj0szGLRhs0','session_17928fc8a711101e17a8f814',NULL,1805792454107);
CREATE TABLE conversation_actors (
    conversation_id TEXT PRIMARY KEY,
    revision INTEGER NOT NULL,
    last_actor_sequence INTEGER NOT NULL,
    last_execution_sequence INTEGER NOT NULL,
    stopping INTEGER NOT NULL,
    last_prompt TEXT,
    last_message_at TEXT,
    context_usage TEXT
  ) WITHOUT ROWID;
INSERT INTO conversation_actors VALUES('conv_6ab72d7a4d55f9203d5604fa',2,1,1,0,'Ask for tea','2026-12-23T09:00:54.206Z',NULL);
INSERT INTO conversation_actors VALUES('conv_c29d936d54fedeb3fdcf18af',4,2,2,0,'Name the harbour master','2026-12-23T09:00:54.182Z',NULL);
CREATE TABLE conversation_commands (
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
INSERT INTO conversation_commands VALUES('conv_c29d936d54fedeb3fdcf18af','first',1,1,'processed',1,NULL,'msg_a7d32c56-d4a7-45cb-9a4d-76f68cd9223c','msg_07385c1a-206f-4f2c-b17c-7739d153362b','Wie groß ist die Übersicht?','The overview holds twelve ÄNDERUNGEN.','{"command":{"command_id":"first","kind":"send","content":"Wie groß ist die Übersicht?","metadata":{},"conversation_id":"conv_c29d936d54fedeb3fdcf18af","author_id":"user_54b812e0bab299fff096652a","created_at":"2026-12-23T09:00:54.167Z"},"actor_sequence":1,"execution_sequence":1,"state":"processed","user_message_id":"msg_a7d32c56-d4a7-45cb-9a4d-76f68cd9223c","assistant_message_id":"msg_07385c1a-206f-4f2c-b17c-7739d153362b","interrupt_reserved":false,"interrupt_deferred":false,"delivered_to_command_id":null,"latest_promotion_outcome":null,"turn_started_at":"2026-12-23T09:00:54.168Z","turn_elapsed_ms":7,"steers":null,"promotion_applied":null}','{"conversation_id":"conv_c29d936d54fedeb3fdcf18af","command_id":"first","execution_sequence":1,"user_message_id":"msg_a7d32c56-d4a7-45cb-9a4d-76f68cd9223c","assistant_message_id":"msg_07385c1a-206f-4f2c-b17c-7739d153362b","updated_at":"2026-12-23T09:00:54.175Z","actor_cursor":{"incarnation":1,"revision":2},"message_revision":1,"status":"completed","units":[{"type":"markdown","data":{"text":"The overview holds twelve ÄNDERUNGEN."}}],"error":null,"metadata":{}}');
INSERT INTO conversation_commands VALUES('conv_c29d936d54fedeb3fdcf18af','second',2,2,'processed',1,NULL,'msg_3a52b9a4-c10c-4008-b464-92f3f0bfdc17','msg_8cd14076-89c0-4c68-ac6f-4d146011c926','Name the harbour master','Нина Петрова','{"command":{"command_id":"second","kind":"send","content":"Name the harbour master","metadata":{},"conversation_id":"conv_c29d936d54fedeb3fdcf18af","author_id":"user_54b812e0bab299fff096652a","created_at":"2026-12-23T09:00:54.179Z"},"actor_sequence":2,"execution_sequence":2,"state":"processed","user_message_id":"msg_3a52b9a4-c10c-4008-b464-92f3f0bfdc17","assistant_message_id":"msg_8cd14076-89c0-4c68-ac6f-4d146011c926","interrupt_reserved":false,"interrupt_deferred":false,"delivered_to_command_id":null,"latest_promotion_outcome":null,"turn_started_at":"2026-12-23T09:00:54.179Z","turn_elapsed_ms":3,"steers":null,"promotion_applied":null}','{"conversation_id":"conv_c29d936d54fedeb3fdcf18af","command_id":"second","execution_sequence":2,"user_message_id":"msg_3a52b9a4-c10c-4008-b464-92f3f0bfdc17","assistant_message_id":"msg_8cd14076-89c0-4c68-ac6f-4d146011c926","updated_at":"2026-12-23T09:00:54.182Z","actor_cursor":{"incarnation":1,"revision":4},"message_revision":1,"status":"completed","units":[{"type":"markdown","data":{"text":"Нина Петрова"}}],"error":null,"metadata":{}}');
INSERT INTO conversation_commands VALUES('conv_6ab72d7a4d55f9203d5604fa','third',1,1,'processed',1,NULL,'msg_a3604924-62fa-450d-9efe-c42225413282','msg_3a37c95c-bbe3-411c-95f2-691720b9e586','Ask for tea','Tea is served.','{"command":{"command_id":"third","kind":"send","content":"Ask for tea","metadata":{},"conversation_id":"conv_6ab72d7a4d55f9203d5604fa","author_id":"user_76ced58bc06f6817c2bfc28a","created_at":"2026-12-23T09:00:54.203Z"},"actor_sequence":1,"execution_sequence":1,"state":"processed","user_message_id":"msg_a3604924-62fa-450d-9efe-c42225413282","assistant_message_id":"msg_3a37c95c-bbe3-411c-95f2-691720b9e586","interrupt_reserved":false,"interrupt_deferred":false,"delivered_to_command_id":null,"latest_promotion_outcome":null,"turn_started_at":"2026-12-23T09:00:54.203Z","turn_elapsed_ms":3,"steers":null,"promotion_applied":null}','{"conversation_id":"conv_6ab72d7a4d55f9203d5604fa","command_id":"third","execution_sequence":1,"user_message_id":"msg_a3604924-62fa-450d-9efe-c42225413282","assistant_message_id":"msg_3a37c95c-bbe3-411c-95f2-691720b9e586","updated_at":"2026-12-23T09:00:54.206Z","actor_cursor":{"incarnation":1,"revision":2},"message_revision":1,"status":"completed","units":[{"type":"markdown","data":{"text":"Tea is served."}}],"error":null,"metadata":{}}');
CREATE TABLE runtime_generations (
      user_id TEXT NOT NULL,
      origin_runtime_id TEXT NOT NULL,
      generation INTEGER NOT NULL,
      PRIMARY KEY (user_id, origin_runtime_id)
    ) WITHOUT ROWID;
INSERT INTO runtime_generations VALUES('user_54b812e0bab299fff096652a','runtime-of-desk',1);
CREATE TABLE projects (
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
INSERT INTO projects VALUES('proj_45e2d945f49a','Harbour','new',NULL,NULL,NULL,NULL,NULL,'2026-12-23T09:00:54.134Z','2026-12-23T09:00:54.134Z');
CREATE TABLE project_members (
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    role TEXT NOT NULL,
    PRIMARY KEY (project_id, account_id)
  );
INSERT INTO project_members VALUES('proj_45e2d945f49a','user_54b812e0bab299fff096652a','owner');
CREATE TABLE project_invitations (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
    email TEXT NOT NULL,
    invited_by TEXT NOT NULL REFERENCES accounts (id),
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    responded_at TEXT
  );
CREATE TABLE devices (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    device_id TEXT NOT NULL,
    name TEXT,
    platform TEXT,
    origin_runtime_id TEXT,
    runtime_generation INTEGER,
    PRIMARY KEY (account_id, device_id)
  ) WITHOUT ROWID;
INSERT INTO devices VALUES('user_54b812e0bab299fff096652a','desk','Desk','linux','runtime-of-desk',1);
CREATE TABLE checkouts (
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
INSERT INTO checkouts VALUES('checkout_276cdafadcbffb9a52dff137','proj_45e2d945f49a','user_54b812e0bab299fff096652a','desk','/home/harbour','path:/home/harbour','sha256:remote','sha256:root','unknown','runtime-of-desk',1798016454141);
CREATE TABLE conversations (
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
INSERT INTO conversations VALUES('conv_c29d936d54fedeb3fdcf18af','proj_45e2d945f49a','user_54b812e0bab299fff096652a','desk','checkout_276cdafadcbffb9a52dff137','Wie groß ist die Übersicht?','active',NULL,NULL,'ask_first','{}','2026-12-23T09:00:54.148Z','2026-12-23T09:00:54.170Z');
INSERT INTO conversations VALUES('conv_6ab72d7a4d55f9203d5604fa',NULL,'user_54b812e0bab299fff096652a',NULL,NULL,'Größere Schrift','active',NULL,NULL,'ask_first','{}','2026-12-23T09:00:54.187Z','2026-12-23T09:00:54.193Z');
CREATE TABLE conversation_collaborators (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    UNIQUE (conversation_id, account_id)
  );
INSERT INTO conversation_collaborators VALUES('collaborator_0c24b799-3ca8-49a1-aa4c-4f9664e5b24b','conv_6ab72d7a4d55f9203d5604fa','user_76ced58bc06f6817c2bfc28a');
CREATE TABLE conversation_pins (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    scope TEXT NOT NULL,
    PRIMARY KEY (account_id, conversation_id, scope)
  ) WITHOUT ROWID;
INSERT INTO conversation_pins VALUES('user_54b812e0bab299fff096652a','conv_6ab72d7a4d55f9203d5604fa','');
CREATE TABLE attachments (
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
INSERT INTO attachments VALUES('att_0123456789abcdef0123456789abcdef','conv_c29d936d54fedeb3fdcf18af','user_54b812e0bab299fff096652a','notes.txt',20,'text/plain','6ca0f96594c42964dd7ef125e90e9b76fbc03dee2c284cbbe56e304076204c28','ready','2026-12-23T09:00:54.217Z');
CREATE TABLE account_preferences (
    account_id TEXT PRIMARY KEY REFERENCES accounts (id),
    preferences TEXT NOT NULL
  ) WITHOUT ROWID;
INSERT INTO account_preferences VALUES('user_54b812e0bab299fff096652a','{"goal":"ship"}');
CREATE TABLE share_links (
    conversation_id TEXT PRIMARY KEY REFERENCES conversations (id) ON DELETE CASCADE,
    seed TEXT NOT NULL,
    token_digest TEXT NOT NULL UNIQUE
  );
CREATE TABLE invite_allowlist (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    email TEXT NOT NULL,
    UNIQUE (conversation_id, email)
  );
INSERT INTO invite_allowlist VALUES('allowed_8c02b782-14e5-4aba-a94d-d215fd0d32dc','conv_6ab72d7a4d55f9203d5604fa','collaborator@vostrel.localhost');
CREATE TABLE invitation_emails (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    email TEXT NOT NULL,
    message TEXT,
    delivered INTEGER NOT NULL,
    resend_available_at TEXT NOT NULL,
    UNIQUE (conversation_id, email)
  );
CREATE TABLE invitation_requests (
    account_id TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    answer TEXT NOT NULL,
    asked_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, idempotency_key)
  ) WITHOUT ROWID;
CREATE TABLE personas (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts (id),
    source TEXT NOT NULL,
    cloned_from TEXT,
    form TEXT NOT NULL
  );
CREATE TABLE disabled_personas (
    account_id TEXT NOT NULL REFERENCES accounts (id),
    persona_id TEXT NOT NULL,
    PRIMARY KEY (account_id, persona_id)
  ) WITHOUT ROWID;
CREATE INDEX refresh_tokens_by_session ON refresh_tokens (session_id);
CREATE INDEX conversation_commands_by_execution
    ON conversation_commands (conversation_id, execution_sequence);
CREATE INDEX conversation_commands_by_acceptance
    ON conversation_commands (conversation_id, actor_sequence);
CREATE INDEX conversation_commands_at_work
    ON conversation_commands (conversation_id) WHERE state IN ('pending', 'processing');
CREATE INDEX project_members_by_account ON project_members (account_id);
CREATE INDEX project_invitations_by_email ON project_invitations (email);
CREATE INDEX checkouts_by_project ON checkouts (project_id, account_id);
CREATE INDEX conversations_by_project ON conversations (project_id);
CREATE INDEX attachments_by_conversation ON attachments (conversation_id);
CREATE INDEX personas_by_account ON personas (account_id);
COMMIT;
