import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import type { Writable } from 'node:stream';

/**
 * A shell script that keeps a list of process groups: "+ GROUP" in its input adds one, and "- GROUP" removes one. The
 * input ends when the process that writes it has ended. Then the script kills the remaining groups and their
 * descendants.
 */
const SCRIPT = `
groups=' '
while read -r sign group; do
  case $sign in
    +) groups="$groups$group " ;;
    -) groups="\${groups%% $group *} \${groups#* $group }" ;;
  esac
done
# As process, parent and group.
list() {
  if [ -r /proc/self/stat ]; then
    cat /proc/[0-9]*/stat 2>/dev/null | sed 's/^\\([0-9]*\\) .*) [A-Za-z] /\\1 /'
  else
    ps -Ao pid=,ppid=,pgid=
  fi
}
# While they still have their parents, those that left their group are known by them.
found=$(list | awk -v "groups=$groups" '
  { parent[$1] = $2; if (index(groups, " " $3 " ")) ours[$1] = 1 }
  END {
    do {
      more = 0
      for (one in parent) if (!(one in ours) && (parent[one] in ours)) { ours[one] = 1; more = 1 }
    } while (more)
    for (one in ours) print one
  }')
for group in $groups; do kill -s KILL -- "-$group"; done
for process in $found; do kill -s KILL "$process"; done
# Without its parent one is known by its environment; it may have just started another.
for round in 1 2 3 4 5; do
  found=$(grep -lasF -- "$1" /proc/[0-9]*/environ)
  [ -n "$found" ] || break
  for file in $found; do
    process=\${file#/proc/}
    kill -s KILL "\${process%/environ}"
  done
done
`;

/**
 * Ends the running commands when this process ends, even if it crashes or is killed. For this, a small separate process
 * keeps a list of the commands' process groups. When its input closes, it ends all of them.
 */
export class CommandGuard {
  /**
   * Commands must be started with this environment variable, so that the guard can find them even if they were never
   * registered with `begun`. It isn't needed if the guard was created with a `mark`.
   */
  readonly environment = { VOSTREL_GUARD: randomUUID() };
  #input: Writable | null = null;

  /**
   * `mark` is the beginning of an environment variable that only this guard's commands have, such as
   * "VOSTREL_VERSION=1234/". Without `mark`, the guard recognizes its commands by the variable in `environment`.
   */
  constructor(private readonly mark?: string) {}

  begun(group: number): void {
    this.#input ??= this.#start();
    this.#input.write(`+ ${group}\n`);
  }

  ended(group: number): void {
    this.#input?.write(`- ${group}\n`);
  }

  #start(): Writable {
    const mark = this.mark ?? `VOSTREL_GUARD=${this.environment.VOSTREL_GUARD}`;
    const guard = spawn('/bin/sh', ['-c', SCRIPT, 'guard', mark], {
      // Starts the guard in its own process group, so that Ctrl+C doesn't end it together with this process. The guard
      // must outlive this process, because it ends the commands that are still running.
      detached: true,
      stdio: ['pipe', 'ignore', 'ignore'],
      env: { PATH: `${process.env.PATH}:/usr/bin:/bin` },
    });
    guard.on('error', () => {});
    // Ignores the error if the guard has ended, because commands can run without it.
    guard.stdin.on('error', () => {});
    // Lets this process end while the guard is still running.
    guard.unref();
    (guard.stdin as Socket).unref();
    return guard.stdin;
  }
}
