import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import type { Writable } from 'node:stream';

/** Reads "+ GROUP" and "- GROUP"; the end of the input means that whoever wrote them is gone. */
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
 * Ends the commands that run while this process ends, however that happens: a small process beside it
 * knows their groups, and the system closes its input together with this process.
 */
export class CommandGuard {
  /** For commands without a mark of their own: by it those are known that have just started. */
  readonly environment = { VOSTREL_GUARD: randomUUID() };
  #input: Writable | null = null;

  /** `mark` begins a variable that all commands of this process have in their environment. */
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
      // Out of reach of what is sent to this process's own group.
      detached: true,
      stdio: ['pipe', 'ignore', 'ignore'],
      env: { PATH: `${process.env.PATH}:/usr/bin:/bin` },
    });
    guard.on('error', () => {});
    // Commands go on without a guard that is gone.
    guard.stdin.on('error', () => {});
    // Nor is it a reason for this process to go on.
    guard.unref();
    (guard.stdin as Socket).unref();
    return guard.stdin;
  }
}
