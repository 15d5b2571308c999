/*
 * Turns the words of a `pr` command into one adapter call and its result into JSON on stdout. A
 * table maps each command name to its usage text, its accepted options and a function that runs
 * it. Help is settled first, without the adapter; otherwise the options are parsed against the
 * table entry and wrapped in an object whose methods validate values as the command asks for them.
 * Errors in the arguments end as exit code 2 with a message on stderr, while repository failures
 * pass through to the caller.
 */
import { type ParseArgsConfig, parseArgs } from 'node:util';
import { hasText } from '../../../base/common/non-empty-text';
import type { RepositoryInput, RepositoryInvocationResult } from '../command-line-result';
import { RepositoryFailure } from '../repository-failure';
import type { ForgeRepositoryAdapter } from './adapter';

type Options = NonNullable<ParseArgsConfig['options']>;

/** The parsed arguments of a command, with functions that validate them. */
class Arguments {
  constructor(
    private readonly values: Readonly<Record<string, unknown>>,
    private readonly positionals: readonly string[],
    private readonly stdin: string | undefined,
  ) {}

  /**
   * Compares with `true`, so a missing flag and an option holding text both give false.
   */
  has = (option: string) => this.values[option] === true;

  text(option: string): string | undefined {
    const value = this.values[option];
    return typeof value === 'string' ? value : undefined;
  }

  /** Returns the values of the given options, without those that are missing. */
  texts<Name extends string>(...options: Name[]): Partial<Record<Name, string>> {
    // Drops missing options but keeps empty ones: `--title ''` yields `{ title: '' }`. Commands
    // that need real text must check for that themselves.
    const givenOptions = options.filter((option) => this.text(option) !== undefined);
    return Object.fromEntries(givenOptions.map((option) => [option, this.text(option)])) as Partial<
      Record<Name, string>
    >;
  }

  /**
   * The defaults are strings so that they pass through the same check as typed values. Without
   * options the result is page 1 with a limit of 50.
   */
  page = () => ({
    page: count(this.text('page') ?? '1'),
    limit: count(this.text('limit') ?? '50'),
  });

  /**
   * Accepts exactly one positional: `pr view 12` gives 12, while `pr view` and `pr view 12 13`
   * both throw.
   */
  number(): number {
    const [number, ...more] = this.positionals;
    if (number === undefined || more.length > 0) throw new Error('Supply one pull request number.');
    return count(number);
  }

  body(): string {
    // The body is taken from stdin alone, so a file path after `--body-file` is refused. Empty
    // stdin is a valid, empty body; `undefined` means that none was supplied.
    if (this.text('body-file') === '-' && this.stdin !== undefined) return this.stdin;
    throw new Error('Use --body-file - with literal stdin.');
  }

  refusePositionals(message: string): void {
    if (this.positionals.length > 0) throw new Error(message);
  }
}

function count(text: string): number {
  const number = Number(text);
  // The pattern rejects `0`, `-3`, `007` and `1e3`, some of which `Number` would accept. The safe
  // integer test rejects longer digit strings such as `9007199254740993`, which would be rounded
  // to a different number.
  if (/^[1-9]\d*$/.test(text) && Number.isSafeInteger(number)) return number;
  throw new Error('Expected a positive integer.');
}

interface Command {
  usage: string;
  options: Options;
  run: (adapter: ForgeRepositoryAdapter, line: Arguments) => Promise<object>;
}

/**
 * `as const` keeps the literal type `'string'`; widened to `string`, it would no longer fit the
 * option type of `parseArgs`.
 */
const TEXT = { type: 'string' } as const;
const FLAG = { type: 'boolean' } as const;
const PAGE = { page: TEXT, limit: TEXT };

const COMMANDS: Readonly<Record<string, Command>> = {
  list: {
    usage:
      'pr list [--state open|closed|merged|all] [--head H] [--base B] [--page N] [--limit 1..50]',
    options: { state: TEXT, head: TEXT, base: TEXT, ...PAGE },
    async run(adapter, line) {
      line.refusePositionals('Unexpected positional arguments.');
      const state = line.text('state') ?? 'open';
      if (!['open', 'closed', 'merged', 'all'].includes(state)) {
        throw new Error('Invalid PR state.');
      }
      // Filters that weren't given are left out of the object instead of being passed as
      // `undefined`.
      return adapter.listPullRequests({ ...line.page(), state, ...line.texts('head', 'base') });
    },
  },
  view: {
    usage: 'pr view N [--comments] [--page N] [--limit 1..50]',
    options: { comments: FLAG, ...PAGE },
    run: async (adapter, line) =>
      adapter.getPullRequest({
        pr_number: line.number(),
        include_comments: line.has('comments'),
        ...line.page(),
      }),
  },
  diff: {
    usage: 'pr diff N --name-only [--page N] [--limit 1..50]',
    options: { 'name-only': FLAG, ...PAGE },
    async run(adapter, line) {
      const pr_number = line.number();
      // The flag is mandatory although it selects the sole format, so a plain `pr diff 5` fails
      // instead of returning file names where a patch was expected.
      if (!line.has('name-only')) throw new Error('Only --name-only is currently available.');
      return adapter.getPullRequestChanges({ pr_number, format: 'files', ...line.page() });
    },
  },
  create: {
    usage: 'pr create --head H --base B --title T --body-file -',
    options: { head: TEXT, base: TEXT, title: TEXT, 'body-file': TEXT },
    async run(adapter, line) {
      const { head, base, title } = line.texts('head', 'base', 'title');
      const message = 'Supply head, base and title.';
      line.refusePositionals(message);
      // Tests for falsy values, so an empty `--title ''` is refused along with a missing one. It
      // also narrows the three types to `string`.
      if (!head || !base || !title) throw new Error(message);
      return adapter.createPullRequest({ head, base, title, body: line.body() });
    },
  },
  comment: {
    usage: 'pr comment N --body-file -',
    options: { 'body-file': TEXT },
    run: async (adapter, line) =>
      adapter.commentPullRequest({ pr_number: line.number(), body: line.body() }),
  },
  edit: {
    usage: 'pr edit N [--title T] [--body-file -]',
    options: { title: TEXT, 'body-file': TEXT },
    async run(adapter, line) {
      const pr_number = line.number();
      // Holds just the fields to change. Giving `--body-file` at all calls `body()`, which throws
      // unless the value is `-` and stdin exists. An empty title still counts as a change below,
      // since the keys are counted and not the values.
      const change = {
        ...line.texts('title'),
        ...(line.text('body-file') !== undefined && { body: line.body() }),
      };
      if (Object.keys(change).length === 0) throw new Error('Supply title or body.');
      return adapter.updatePullRequest({ pr_number, ...change });
    },
  },
  merge: {
    usage: 'pr merge N --squash --match-head-commit SHA',
    options: { squash: FLAG, 'match-head-commit': TEXT },
    async run(adapter, line) {
      const pr_number = line.number();
      const expected_head = line.text('match-head-commit');
      // The caller must name the commit to be merged. It becomes `expected_head`, against which
      // the merge checks the pull request's current head.
      if (!line.has('squash') || !expected_head) {
        throw new Error('Supply --squash and --match-head-commit.');
      }
      return adapter.mergePullRequest({ pr_number, expected_head });
    },
  },
};

/**
 * `hasOwn` keeps inherited names such as `constructor` from being found as commands.
 */
const commandNamed = (name = ''): Command | undefined =>
  Object.hasOwn(COMMANDS, name) ? COMMANDS[name] : undefined;

function usageFor(argv: readonly string[]): string | null {
  const [first, second] = argv;
  // Help is due for an empty line, a lone `pr`, a leading `help`, or `--help` at any position. The
  // second word picks the command: `pr merge --help` and `help merge` print one usage line, while
  // `pr` or an unknown name prints all of them.
  const hasNoCommand = argv.length === 0 || (first === 'pr' && argv.length === 1);
  const asksForHelp = first === 'help' || argv.includes('--help');
  if (!hasNoCommand && !asksForHelp) return null;
  const command = commandNamed(second);
  const commands = command ? [command] : Object.values(COMMANDS);
  return `${commands.map(({ usage }) => usage).join('\n')}\n`;
}

/**
 * The status is `completed` even for exit code 2; callers tell success from failure by
 * `exit_code`.
 */
const completed = (exit_code: number, stdout: string, stderr = ''): RepositoryInvocationResult => ({
  stdout,
  stderr,
  exit_code,
  invocation_status: 'completed',
});

/**
 * Returns the help text if the command line asks for it, and null otherwise. This works even if the repository isn't
 * available.
 */
export function getRepositoryCommandHelpIfRequested(
  argv: readonly string[],
): RepositoryInvocationResult | null {
  const usage = usageFor(argv);
  return usage ? completed(0, usage) : null;
}

/**
 * Runs an agent's "pr" command on Vostrel Git. For invalid arguments, returns an error message and exit code 2. Errors
 * from Vostrel Git are thrown.
 */
export async function runManaged(
  adapter: ForgeRepositoryAdapter,
  { argv, stdin }: Pick<RepositoryInput, 'argv' | 'stdin'>,
): Promise<RepositoryInvocationResult> {
  const help = getRepositoryCommandHelpIfRequested(argv);
  if (help) return help;
  try {
    const [first, second, ...args] = argv;
    const command = first === 'pr' ? commandNamed(second) : undefined;
    if (!command) throw new Error('Unknown managed command. Use help.');
    const { options } = command;
    // Parsing is strict by default, so an option that the command doesn't list throws and ends as
    // exit code 2. Positionals must be allowed explicitly, or the number in `pr view 12` would be
    // rejected too.
    const { values, positionals } = parseArgs({ args, options, allowPositionals: true });
    const result = await command.run(adapter, new Arguments(values, positionals, stdin));
    return completed(0, JSON.stringify(result));
  } catch (error) {
    // Must come before the conversion below, which would reduce a repository failure to a message
    // and lose its code and outcome.
    if (error instanceof RepositoryFailure) throw error;
    const message = error instanceof Error && hasText(error.message) ? error.message : '';
    return completed(2, '', message || 'Invalid managed arguments.');
  }
}
