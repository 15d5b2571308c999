import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { RepositoryInvocationResult } from 'vostrel-sidecar-runtime/repository/command-line-result';
import { z } from 'zod';
import { githubAddresses } from '../../../base/common/github-addresses';
import { messageOf } from '../../../base/common/message-of';
import { quoteForShell } from '../../../base/common/quote-for-shell';
import {
  getHookSettings,
  getMissingFsyncSettings,
  type IdentityPart,
  isChatWorktree,
  withGitSettings,
} from '../../../base/node/git';
import { type AgentTool, defineTool, shortenMiddle, type ToolAnswer } from '../tools/agent-tool';
import { findMissingGitIdentity } from '../tools/git-identity';
import { limitGitSettingsToRepository } from '../tools/git-sign-in';
import { getGitPath } from '../tools/runtime-git-path';
import type { Reach } from './permission-rules';

/** By which the desktop knows the process that asks. */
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
  /** Has the desktop run one of its tools. */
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
/** Without an answer, git says itself what it lacks. */
const IDENTITY_PATIENCE_MS = 10_000;
const RELEASE_PATIENCE_MS = 10_000;

const LOOKS = ['pr list', 'pr view', 'pr diff', 'pr status', 'pr checks', 'run list', 'run view'];
const SPEAKS_WITH_REMOTE = /\bgit\b[^\n;&|]*\b(?:push|fetch|pull)\b/;
const PUSHES = /\bgit\b[^\n;&|]*\bpush\b/;

/** By the user's own `gh`, which the desktop knows nothing of. */
const MERGES = /\bgh\s+pr\s+merge\b([^\n;&|]*)/;

const REFUSED: NodeJS.ProcessEnv = {};

const input = z.object({
  provider: z
    .enum(['github', 'managed'])
    .describe('"github" for a project on GitHub, "managed" for one on Vostrel Git.'),
  argv: z.array(z.string()).describe('The words of the command, such as ["pr", "list"].'),
  stdin: z.string().optional().describe('What the command reads, as with --body-file -.'),
});

/** Where the line goes, and in whose name. */
const ABOUT = {
  github: 'On GitHub, signed in as you by your GitHub App.',
  managed: 'On Vostrel Git, in your name.',
};

const quoted = (word: string) => (/^[\w@%+=:,./-]+$/.test(word) ? word : quoteForShell(word));

/** Its value may stand right behind it, and other flags of one letter before it. */
const REPOSITORY_FLAG = /^(?:--repo(?:=|$)|-[A-Za-z]*?R=?)(.*)$/s;
const OWNER_AND_NAME = /^[\w.-]*(?:\/[\w.-]+)?$/;

const isBelow = (start: string, address: string) => address.toLowerCase().startsWith(start);

/**
 * `gh` asks whatever host it is told of, whose name alone may say what nobody is to know. It reads hosts
 * in many ways, so that only the plain ones count as the project's own.
 */
function leadsElsewhere(argv: readonly string[]): boolean {
  const { host } = githubAddresses(process.env);
  const starts = ['', `${host}/`, `https://${host}/`, `git@${host}:`, `ssh://git@${host}/`];
  return argv.some((word, place) => {
    const [flag, value] = REPOSITORY_FLAG.exec(word) ?? [];
    if (flag === undefined) return /^https?:/i.test(word) && !isBelow(`https://${host}/`, word);
    const repository = value || argv[place + 1] || '';
    return !starts.some(
      (start) => isBelow(start, repository) && OWNER_AND_NAME.test(repository.slice(start.length)),
    );
  });
}

/** GitHub's program also reaches the user's other repositories, which are not a guest's to see. */
function reachOf({ provider, argv }: z.output<typeof input>): Reach {
  const isHelp = argv[0] === 'help' || (provider === 'managed' && argv.includes('--help'));
  if (isHelp) return 'look';
  if (!LOOKS.includes(argv.slice(0, 2).join(' '))) return 'anywhere';
  if (provider === 'managed') return 'look';
  return leadsElsewhere(argv) ? 'anywhere' : 'look_signed_in';
}

function read(result: ToolResult | undefined): RepositoryInvocationResult {
  const outcome = result?.outcome;
  if (outcome?.$case === 'repository') return JSON.parse(outcome.repository.content);
  throw new Error(
    outcome?.$case === 'failure' ? outcome.failure.message : 'The desktop gave no result.',
  );
}

function answerOf(result: RepositoryInvocationResult): ToolAnswer {
  const { stdout, stderr, exit_code, invocation_status, persisted_output_path } = result;
  const ends = {
    completed: `Exit code ${exit_code}.`,
    not_started: 'Nothing was done.',
    unknown: 'Nobody knows whether it took effect. Look before you try again.',
  };
  const text = [
    shortenMiddle(stdout.trimEnd()),
    shortenMiddle(stderr.trimEnd()),
    persisted_output_path && `[The full output is in ${persisted_output_path}.]`,
    ends[invocation_status],
  ];
  return {
    text: text.filter(Boolean).join('\n'),
    summary: invocation_status === 'completed' ? `exit=${exit_code}` : invocation_status,
    failed: invocation_status !== 'completed',
  };
}

/** A chat's submodules are worktrees of the project's: git breaks off where it is to restore their files, too. */
const SUBMODULES = [{ key: 'submodule.recurse', value: 'false' }];

/** One turn's way to the repository of its project, by way of the desktop. */
export class TurnRepository {
  /** All under which something was asked for: the runtime may have connected anew meanwhile. */
  readonly #identities = new Map<string, object>();
  #signIn: Promise<NodeJS.ProcessEnv> | null = null;
  #identity: Promise<Identity | null> | null = null;
  /** Only for something that is to go there, the desktop gives a project its first place. */
  #hasPushed = false;

  constructor(private readonly options: TurnRepositoryOptions) {}

  readonly tool: AgentTool = defineTool({
    name: TOOL,
    description: [
      'Work with the pull requests and the checks of the project’s repository.',
      'On GitHub argv is what follows "gh"; on Vostrel Git it is a "pr" command: ask for ["help"].',
      'Commit and push with git in project_shell first.',
      'Where GitHub is not connected, gh in project_shell uses the user’s own sign-in.',
    ].join(' '),
    input,
    view: (call) => {
      const line = [...(call.provider === 'github' ? ['gh'] : []), ...call.argv];
      const target = line.map(quoted).join(' ');
      // The user sees what is written there in his name, too.
      const command = call.stdin ? `${target} <<'END'\n${call.stdin.trimEnd()}\nEND` : target;
      const subject = `${TOOL} ${command}`;
      const about = ABOUT[call.provider];
      return { verb: 'Run', target, command, about, reach: reachOf(call), subject };
    },
    run: async (args, { callId, signal }) => answerOf(await this.#ask({ args }, callId, signal)),
  });

  /** What a command's git is told, and no file keeps. */
  createGitEnvironment = async (
    command: string,
    folder: string,
    signal: AbortSignal,
  ): Promise<NodeJS.ProcessEnv> => {
    const [signIn, missing, hooks, disk] = await Promise.all([
      this.createSignInEnvironment(command, signal),
      findMissingGitIdentity(command, folder),
      getHookSettings(folder, getGitPath()),
      getMissingFsyncSettings(folder, getGitPath()),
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

  /** What the desktop refuses changes nothing: the user's own ways to sign in are left. */
  createSignInEnvironment = async (command: string, signal: AbortSignal): Promise<NodeJS.ProcessEnv> => {
    const known = await this.#signIn;
    const git_push = PUSHES.test(command);
    const mayHelp = !known || (known === REFUSED && git_push && !this.#hasPushed);
    if (mayHelp && SPEAKS_WITH_REMOTE.test(command)) {
      this.#hasPushed = git_push;
      const until = AbortSignal.any([signal, AbortSignal.timeout(SIGN_IN_PATIENCE_MS)]);
      const request = { git_environment: true, git_push };
      this.#signIn = this.#ask(request, crypto.randomUUID(), until).then(
        ({ stdout }) => limitGitSettingsToRepository(JSON.parse(stdout).environment),
        (error) => {
          this.options.log(`git has only the user's own sign-in: ${messageOf(error)}`);
          return REFUSED;
        },
      );
    }
    return (await this.#signIn) ?? {};
  };

  reportMerge = async (command: string, signal: AbortSignal): Promise<string> => {
    const [, words] = MERGES.exec(command) ?? [];
    if (words === undefined) return '';
    // A text in quotes is one word, and none that names a pull request.
    const merged = words
      .replace(/(["']).*?\1/g, '-')
      .split(/\s+/)
      .filter(Boolean);
    const until = AbortSignal.any([signal, AbortSignal.timeout(SIGN_IN_PATIENCE_MS)]);
    const told = this.#ask({ merged }, crypto.randomUUID(), until).then(({ stderr }) => stderr);
    return told.catch(() => '');
  };

  /** The desktop forgets whatever it holds for the turn. */
  async release(): Promise<void> {
    const signal = AbortSignal.timeout(RELEASE_PATIENCE_MS);
    const all = [...this.#identities.values()];
    await Promise.allSettled(
      all.map((identity) =>
        this.#call({ ...identity, git_release: true }, crypto.randomUUID(), signal),
      ),
    );
  }

  /** As whom the application itself commits where git does not know its user. */
  async #askForIdentity(signal: AbortSignal): Promise<Identity | null> {
    const until = AbortSignal.any([signal, AbortSignal.timeout(IDENTITY_PATIENCE_MS)]);
    try {
      const answer = await this.#call({ git_identity: true }, crypto.randomUUID(), until);
      return JSON.parse(read(answer).stdout).identity;
    } catch (error) {
      this.options.log(`git does not know its user: ${messageOf(error)}`);
      return null;
    }
  }

  async #ask(payload: object, callId: string, signal: AbortSignal) {
    const { command_id, assistant_message_id, identity } = this.options;
    const whole = { ...identity(), command_id, assistant_message_id };
    this.#identities.set(JSON.stringify(whole), whole);
    return read(await this.#call({ ...whole, ...payload }, callId, signal));
  }

  #call(payload: object, callId: string, signal: AbortSignal) {
    const { chatId, callDesktop } = this.options;
    return callDesktop(TOOL, { payload, conversation_id: chatId }, callId, signal);
  }
}
