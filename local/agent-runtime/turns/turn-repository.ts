import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { RepositoryInvocationResult } from 'vostrel-sidecar-runtime/repository/command-line-result';
import { z } from 'zod';
import { createSignalWithTimeout } from '../../../base/common/deadline';
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { getErrorMessage } from '../../../base/common/message-of';
import { quoteForShell } from '../../../base/common/quote-for-shell';
import {
  getFsyncSettingsNotSetByUser,
  getHookPathSettings,
  type IdentityPart,
  isChatWorktree,
  withGitSettings,
} from '../../../base/node/git';
import { type AgentTool, defineTool, type ToolAnswer, truncateMiddle } from '../tools/agent-tool';
import { findMissingGitIdentityParts } from '../tools/git-identity';
import { restrictGitCredentialsToTheirUrls } from '../tools/git-sign-in';
import { getGitPath } from '../tools/runtime-git-path';
import type { ToolCallAccessLevel } from './permission-rules';

/** Identifies this runtime process to the desktop application. */
interface RuntimeIdentity {
  origin_runtime_id: string;
  runtime_generation: number;
  process_epoch: string;
}

export interface TurnRepositoryOptions {
  chatId: string;
  command_id: string;
  assistant_message_id: string;
  identity(): RuntimeIdentity;
  log(message: string): void;
  /** Lets the desktop run one of its tools. */
  callDesktop(
    toolName: string,
    args: Record<string, unknown>,
    callId: string,
    signal: AbortSignal,
  ): Promise<ToolResult | undefined>;
}

type Identity = Record<IdentityPart, string>;

const TOOL = 'repository';
const SIGN_IN_PATIENCE_MS = 45_000;
/**
 * How long to wait for the name and email address of the author. If the desktop doesn't respond in time, git itself
 * reports that they are missing.
 */
const IDENTITY_PATIENCE_MS = 10_000;
const RELEASE_PATIENCE_MS = 10_000;

const READING_COMMANDS = [
  'pr list',
  'pr view',
  'pr diff',
  'pr status',
  'pr checks',
  'run list',
  'run view',
];
const USES_REMOTE = /\bgit\b[^\n;&|]*\b(?:push|fetch|pull)\b/;
const PUSHES = /\bgit\b[^\n;&|]*\bpush\b/;

/**
 * Matches commands that merge a pull request with the user's own `gh`. The desktop has to be told about these merges.
 */
const MERGES = /\bgh\s+pr\s+merge\b(?<args>[^\n;&|]*)/;

const REFUSED: NodeJS.ProcessEnv = {};

const input = z.object({
  provider: z
    .enum(['github', 'managed'])
    .describe('"github" for a project on GitHub, "managed" for one on Vostrel Git.'),
  argv: z.array(z.string()).describe('The arguments, such as ["pr", "list"].'),
  stdin: z.string().optional().describe('Standard input, as for --body-file -.'),
});

/** The texts in permission requests that explain where a command runs, and with whose account. */
const ABOUT = {
  github: 'This command uses the GitHub account that you connected in Settings.',
  managed: 'This command uses your account on the git server Vostrel Git.',
};

const quoteIfNeeded = (word: string) =>
  /^[\w@%+=:,./-]+$/.test(word) ? word : quoteForShell(word);

/**
 * Matches the option that names a repository. Its value may follow without a space, and other one-letter options may
 * precede it.
 */
const REPOSITORY_OPTION = /^(?:--repo(?:=|$)|-[A-Za-z]*?R=?)(?<value>.*)$/s;
const OWNER_AND_NAME = /^[\w.-]*(?:\/[\w.-]+)?$/;

const startsWithIgnoringCase = (start: string, address: string) =>
  address.toLowerCase().startsWith(start);

/** Returns whether a repository is on the expected host. Only the usual ways to write its address are accepted. */
function isRepositoryOnHost(repository: string, host: string): boolean {
  const prefixes = ['', `${host}/`, `https://${host}/`, `git@${host}:`, `ssh://git@${host}/`];
  return prefixes.some(
    (prefix) =>
      startsWithIgnoringCase(prefix, repository) &&
      OWNER_AND_NAME.test(repository.slice(prefix.length)),
  );
}

/** Returns whether a `gh` command contacts a server other than the project's GitHub host, which could leak secrets. */
function usesOtherHost(argv: readonly string[]): boolean {
  const { host } = getGitHubAddresses(process.env);
  return argv.some((word, index) => {
    const repositoryOption = REPOSITORY_OPTION.exec(word);
    if (repositoryOption) {
      const repository = repositoryOption.groups?.value || argv[index + 1] || '';
      return !isRepositoryOnHost(repository, host);
    }
    const isWebAddress = /^https?:/i.test(word);
    return isWebAddress && !startsWithIgnoringCase(`https://${host}/`, word);
  });
}

/**
 * Returns what a repository command can read or change. `gh` commands use the user's GitHub account, so they can also
 * read repositories to which collaborators have no access.
 */
function getCommandReach({ provider, argv }: z.output<typeof input>): ToolCallAccessLevel {
  const isHelp = argv[0] === 'help' || (provider === 'managed' && argv.includes('--help'));
  if (isHelp) return 'look';
  if (!READING_COMMANDS.includes(argv.slice(0, 2).join(' '))) return 'anywhere';
  if (provider === 'managed') return 'look';
  return usesOtherHost(argv) ? 'anywhere' : 'look_signed_in';
}

function readInvocationResult(result: ToolResult | undefined): RepositoryInvocationResult {
  const outcome = result?.outcome;
  if (outcome?.$case === 'repository') return JSON.parse(outcome.repository.content);
  throw new Error(
    outcome?.$case === 'failure'
      ? outcome.failure.message
      : 'The command returned no result. Check whether it worked.',
  );
}

/** Converts the result of a repository command for the model. */
function createToolAnswer(result: RepositoryInvocationResult): ToolAnswer {
  const { stdout, stderr, exit_code, invocation_status, persisted_output_path } = result;
  const ends = {
    completed: `Exit code ${exit_code}.`,
    not_started: 'The command had no effect.',
    unknown: 'The command may have taken effect. Check this before you try again.',
  };
  const text = [
    truncateMiddle(stdout.trimEnd()),
    truncateMiddle(stderr.trimEnd()),
    persisted_output_path && `[The full output is in ${persisted_output_path}.]`,
    ends[invocation_status],
  ];
  return {
    text: text.filter(Boolean).join('\n'),
    summary: invocation_status === 'completed' ? `exit=${exit_code}` : invocation_status,
    failed: invocation_status !== 'completed',
  };
}

/** `submodule.recurse` must be off, because git can't update submodules that are checked out as worktrees. */
const SUBMODULES = [{ key: 'submodule.recurse', value: 'false' }];

/**
 * Gives the agent of one turn access to the project's repository. The desktop application runs the agent's repository
 * commands, and provides the credentials for git.
 */
export class TurnRepository {
  readonly #identities = new Map<string, object>();
  #signIn: Promise<NodeJS.ProcessEnv> | null = null;
  #identity: Promise<Identity | null> | null = null;
  /**
   * Whether the last request for credentials was for a push. The desktop creates a missing repository only for a push.
   */
  #hasPushed = false;

  constructor(private readonly options: TurnRepositoryOptions) {}

  readonly tool: AgentTool = defineTool({
    name: TOOL,
    description: [
      'Manage the pull requests and checks of the project’s repository.',
      'For GitHub, argv contains "gh" arguments. For Vostrel Git, it is a command such as ["pr", "list"], or ["help"] to list all commands.',
      'Before you create a pull request, push with git in project_shell.',
      'If GitHub is not connected, run gh in project_shell. It uses the user’s own sign-in.',
    ].join(' '),
    input,
    view: (call) => {
      const line = [...(call.provider === 'github' ? ['gh'] : []), ...call.argv];
      const target = line.map(quoteIfNeeded).join(' ');
      // The permission request also shows the text on standard input, such as a comment, because it is published under
      // the user's name.
      const command = call.stdin ? `${target} <<'END'\n${call.stdin.trimEnd()}\nEND` : target;
      const subject = `${TOOL} ${command}`;
      const about = ABOUT[call.provider];
      return { verb: 'Run', target, command, about, reach: getCommandReach(call), subject };
    },
    run: async (args, { callId, signal }) =>
      createToolAnswer(await this.#ask({ args }, callId, signal)),
  });

  /**
   * Returns the environment variables with the git settings for a command. These settings are never written to a file.
   */
  createGitEnvironment = async (
    command: string,
    folder: string,
    signal: AbortSignal,
  ): Promise<NodeJS.ProcessEnv> => {
    const [signIn, missing, hooks, disk] = await Promise.all([
      this.createSignInEnvironment(command, signal),
      findMissingGitIdentityParts(command, folder),
      getHookPathSettings(folder, getGitPath()),
      getFsyncSettingsNotSetByUser(folder, getGitPath()),
    ]);
    if (missing.length > 0) this.#identity ??= this.#askForIdentity(signal);
    const identity = missing.length > 0 && (await this.#identity);
    const user = identity
      ? missing.map((part) => ({ key: `user.${part}`, value: identity[part] }))
      : [];
    return withGitSettings(signIn, [
      ...hooks,
      ...disk,
      ...(isChatWorktree(folder) ? SUBMODULES : []),
      ...user,
    ]);
  };

  /**
   * Returns the environment variables with which git signs in to the project's repository. If the desktop application
   * refuses to provide credentials, returns no variables, and git uses the user's own credentials.
   */
  createSignInEnvironment = async (
    command: string,
    signal: AbortSignal,
  ): Promise<NodeJS.ProcessEnv> => {
    const knownEnvironment = await this.#signIn;
    const git_push = PUSHES.test(command);
    const mayRetryWithPush = knownEnvironment === REFUSED && git_push && !this.#hasPushed;
    const canAsk = !knownEnvironment || mayRetryWithPush;
    if (canAsk && USES_REMOTE.test(command)) {
      this.#hasPushed = git_push;
      const until = createSignalWithTimeout(signal, SIGN_IN_PATIENCE_MS);
      const request = { git_environment: true, git_push };
      this.#signIn = this.#ask(request, crypto.randomUUID(), until).then(
        ({ stdout }) => restrictGitCredentialsToTheirUrls(JSON.parse(stdout).environment),
        (error) => {
          this.options.log(`git has only the user's own sign-in: ${getErrorMessage(error)}`);
          return REFUSED;
        },
      );
    }
    return (await this.#signIn) ?? {};
  };

  reportMerge = async (command: string, signal: AbortSignal): Promise<string> => {
    const mergeArguments = MERGES.exec(command)?.groups?.args;
    if (mergeArguments === undefined) return '';
    const merged = mergeArguments
      .replace(/(["']).*?\1/g, '-')
      .split(/\s+/)
      .filter(Boolean);
    const until = createSignalWithTimeout(signal, SIGN_IN_PATIENCE_MS);
    try {
      const { stderr } = await this.#ask({ merged }, crypto.randomUUID(), until);
      return stderr;
    } catch {
      return '';
    }
  };

  /** Makes the desktop discard the credentials and everything else that it keeps for this turn. */
  async release(): Promise<void> {
    const signal = AbortSignal.timeout(RELEASE_PATIENCE_MS);
    const all = [...this.#identities.values()];
    await Promise.allSettled(
      all.map((identity) =>
        this.#call({ ...identity, git_release: true }, crypto.randomUUID(), signal),
      ),
    );
  }

  /**
   * Asks the desktop application for the name and email address that it uses for its own commits. They are used for the
   * agent's commits if none are configured in git.
   */
  async #askForIdentity(signal: AbortSignal): Promise<Identity | null> {
    const until = createSignalWithTimeout(signal, IDENTITY_PATIENCE_MS);
    try {
      const answer = await this.#call({ git_identity: true }, crypto.randomUUID(), until);
      return JSON.parse(readInvocationResult(answer).stdout).identity;
    } catch (error) {
      this.options.log(`git does not know its user: ${getErrorMessage(error)}`);
      return null;
    }
  }

  async #ask(payload: object, callId: string, signal: AbortSignal) {
    const { command_id, assistant_message_id, identity } = this.options;
    const whole = { ...identity(), command_id, assistant_message_id };
    this.#identities.set(JSON.stringify(whole), whole);
    return readInvocationResult(await this.#call({ ...whole, ...payload }, callId, signal));
  }

  #call(payload: object, callId: string, signal: AbortSignal) {
    const { chatId, callDesktop } = this.options;
    return callDesktop(TOOL, { payload, conversation_id: chatId }, callId, signal);
  }
}
