/*
 * Holds what agents are told about the tools with which they control a project's dev server and
 * ask the user for environment values. A static table describes each tool's use, parameters and
 * examples. The factory at the end splits the capability off each entry, so that it reaches
 * defineTool as a separate argument with version v1 and not as part of the description. Entries
 * without a capability get 'preview'; request_env_values has 'env-values' instead. Nothing here
 * runs a tool or checks its input: the texts only inform agents, and a configuration is checked
 * where its parameters are turned into one.
 */
import { type DescribedTool, defineTool, text } from '../tools/tool-definitions';

/**
 * Builds the schema of a whole-number parameter. It sets no bounds, so zero and negative numbers
 * fit the schema too, and the code that reads the parameters has to deal with them. A
 * readiness_timeout_ms of 0, for example, is later left out of the readiness check, while 5000
 * becomes timeoutMs: 5000. The list of accepted status codes writes its item type out by hand,
 * because its description belongs to the list and not to the single number.
 */
const integer = (description: string) => ({ type: 'integer', description });

/**
 * A name here must also be a field that ToolRequest knows, or a call of the tool would be parsed
 * without params; a test goes through all the names to check this. Property names are the
 * snake_case forms of the fields that the handlers read, so readiness_type arrives as
 * readinessType. Renaming one here alone would cut it off from its handler. A tool without
 * parameters, such as preview_stop, leaves properties out. The launchers named in the text for
 * command repeat a list in the code that builds the configuration, so a change there may need a
 * new text here.
 */
const TOOLS: (DescribedTool & { capability?: string })[] = [
  {
    name: 'preview_configure',
    description:
      'Configure and persist the project’s managed UI dev server using a structured command and arguments without a shell. Use when no usable preview is configured; after configuration, run it and verify the rendered page with browser tools.',
    properties: {
      cwd: text(
        'Working directory, relative to the project. Defaults to the project itself. Symlinks must resolve inside the project.',
      ),
      command: text(
        'Name or path of the program to run, without its arguments, such as "npm". The command is executed directly, never via a shell — shells and automation launchers (sh, bash, zsh, osascript, …) are rejected by name.',
      ),
      args: {
        type: 'array',
        items: { type: 'string' },
        description: 'Arguments that make the program start the dev server, e.g. ["run", "dev"].',
      },
      env: {
        type: 'object',
        additionalProperties: { type: 'string' },
        description:
          'Extra environment variables for the dev server process. Loader/runtime injection variables (PATH, DYLD_*, LD_*, NODE_OPTIONS, NPM_CONFIG_*, PYTHONPATH, …) are rejected.',
      },
      expected_url: text(
        'URL to open once the server is ready. Must be a loopback http(s) URL (localhost, *.localhost, 127.0.0.0/8, or ::1) — non-loopback URLs are rejected. Next/Vite may select another port; use the actual expected_url returned by preview_run/status.',
      ),
      readiness_type: {
        type: 'string',
        enum: ['http', 'port'],
        description: 'Readiness probe kind. Defaults to http.',
      },
      readiness_url: text(
        'Loopback http(s) URL for http readiness probes. Defaults to expected_url.',
      ),
      readiness_port: integer('Port for port readiness probes.'),
      readiness_host: text('Loopback host for port readiness probes. Defaults to loopback.'),
      readiness_expect_status: {
        type: 'array',
        items: { type: 'integer' },
        description: 'Acceptable HTTP status codes for http readiness probes.',
      },
      readiness_timeout_ms: integer('Readiness timeout in milliseconds.'),
    },
    required: ['command', 'expected_url'],
    examples: [
      {
        command: 'npm',
        args: ['run', 'dev'],
        expected_url: 'http://localhost:3000',
      },
    ],
  },
  {
    name: 'preview_run',
    description:
      'Start the configured UI dev server and open its browser tab, or restart it only when requested. Return the actual verified expected_url, including framework-selected ports. Reuse a tracked server or attach an existing server only after exact worktree, launch ancestry, process identity, and HTTP readiness checks. Attachment is identified in logs; restart never terminates an externally launched server. Failures expose generic errors such as preview_port_conflict, plus last_exit_code and logs_tail; no framework-specific recovery metadata is required. Leave unrelated listeners alone. After ready, verify the rendered page with `browser_snapshot`; include its viewport image for visual changes.',
    properties: {
      restart: {
        type: 'boolean',
        description: 'Restart a running server instead of starting it. Defaults to false.',
      },
    },
    examples: [{ restart: false }],
  },
  {
    name: 'preview_stop',
    description:
      'Stop the Vostrel-launched UI dev server, or detach an external server without terminating it. Use when the preview is no longer needed or must be stopped before reconfiguration; do not stop it between related UI verification steps.',
  },
  {
    name: 'preview_status',
    description:
      'Return the managed UI dev server’s phase, expected URL, and recent logs. Check this before starting another server; readiness is not final verification, so inspect the rendered page afterward.',
  },
  {
    name: 'request_env_values',
    description:
      'Present a durable UI card asking the user for required project env values. Returns immediately after the card is shown; secret values never enter the tool result or chat transcript.',
    capability: 'env-values',
    properties: {
      env_file_path: text(
        'Project-relative or absolute path to the placeholder .env file. Filename must be .env or .env.*.',
      ),
      vars: {
        type: 'array',
        description: 'Environment variables to request from the user.',
        items: {
          type: 'object',
          properties: {
            name: text(),
            description: text(),
            example: text(),
            required: { type: 'boolean' },
            secret: { type: 'boolean' },
          },
          required: ['name'],
          additionalProperties: false,
        },
      },
    },
    required: ['env_file_path', 'vars'],
    examples: [
      {
        env_file_path: '.env',
        vars: [
          {
            name: 'DATABASE_URL',
            description: 'Postgres connection string',
            required: true,
            secret: true,
          },
        ],
      },
    ],
  },
];

/** Creates the definitions of the tools for previews and environment values, which agents receive. */
export const createPreviewToolDefinitions = () =>
  TOOLS.map(({ capability = 'preview', ...tool }) =>
    defineTool(tool, { type: capability, version: 'v1' }),
  );
