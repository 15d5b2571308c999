/*
 * Builds the text of a bash script that swaps the installed application for a downloaded one. The
 * script waits for the old process to end, unpacks the archive, and compares identity, version,
 * executable and signature before it touches the installed application. It then moves the old
 * bundle to a backup and the new one into its place, records the outcome in the journal and opens
 * the application. If it stops halfway, a trap or a background watcher moves the backup back.
 */
import { quoteForShell } from '../../../base/common/quote-for-shell';

export interface InstallScriptOptions {
  /**
   * Written to a draft beside it and then renamed, so a reader never finds half a journal. A
   * missing folder is created.
   */
  journalPath: string;
  /**
   * Has to equal the bundle's `CFBundleShortVersionString` or its `CFBundleVersion`, otherwise the
   * installation fails.
   */
  targetVersion: string;
  /**
   * A zip archive with the application at most three folders deep. If it holds several, the first
   * one found is used.
   */
  artifactPath: string;
  appBundlePath: string;
  /**
   * Must not exist yet, because the script refuses to overwrite it. After a success the backup
   * remains, and deleting it is left to the next start.
   */
  backupPath: string;
  /**
   * Holds the checked bundle just before the swap. It must not exist yet either, and the script
   * deletes it only after passing that test, so it never removes a copy made by something else.
   */
  newAppPath: string;
  /**
   * Deleted and created again before unpacking, so leftovers of an earlier attempt can't be
   * mistaken for the update.
   */
  stagingPath: string;
  /**
   * Only recorded in the journal; no step of the script uses it.
   */
  helperScriptPath: string;
  /**
   * Deleted as a whole after a success and after a reported failure, so nothing that must survive
   * the installation belongs in it.
   */
  installFolder: string;
  bundleIdentifier: string;
  /**
   * The script looks for this process up to 60 times, half a second apart, and gives up after
   * about 30 seconds.
   */
  parentPid: number;
  attempt: number;
  startedAt: string;
  /** The folders with the system's tools, in the format of `PATH`. */
  toolFolders?: string;
}

/**
 * Set explicitly, so the script finds its tools whatever `PATH` it inherits.
 */
const SYSTEM_TOOLS = '/usr/bin:/bin:/usr/sbin:/sbin';

/** The steps of the install script. They must work with bash 3.2, the version that comes with macOS. */
const STEPS = String.raw`
# A full disk keeps it from being written, but nothing else from being done.
journal() {
  local draft="$journal_path.tmp-$$"
  mkdir -p "$(dirname "$journal_path")"
  {
    printf '{\n'
    printf '  "schemaVersion": 1,\n'
    printf '  "phase": "%s",\n' "$1"
    printf '  "targetVersion": %s,\n' "$target_version_json"
    printf '  "artifactPath": %s,\n' "$artifact_path_json"
    printf '  "updatedAt": "%s",\n' "$(date -u +%Y-%m-%dT%H:%M:%SZ)"
    printf '  "attempt": %s,\n' "$attempt"
    printf '  "appBundlePath": %s,\n' "$app_bundle_path_json"
    printf '  "backupPath": %s,\n' "$backup_path_json"
    printf '  "stagingPath": %s,\n' "$staging_path_json"
    printf '  "helperScriptPath": %s,\n' "$helper_script_path_json"
    printf '  "startedAt": %s,\n' "$started_at_json"
    printf '  "error": "%s"\n' "$2"
    printf '}\n'
  } > "$draft" && mv -f "$draft" "$journal_path" || rm -f "$draft"
}

exists() { [ -e "$1" ] || [ -L "$1" ]; }

has_staged=no
# However this script ends, an application stands in its place, and none is left beside it.
restore() {
  if [ -d "$backup_path" ] && ! exists "$app_bundle_path"; then
    mv "$backup_path" "$app_bundle_path" || true
  fi
  if [ "$has_staged" = yes ] && exists "$app_bundle_path"; then rm -rf "$new_app_path"; fi
}
trap restore EXIT
trap 'exit 129' HUP
trap 'exit 130' INT
trap 'exit 143' TERM

fail() {
  restore
  # What was unpacked may have filled the disk.
  rm -rf "$install_folder"
  journal failed "$1"
  # It tells the user what has failed.
  open "$app_bundle_path" || true
  exit 1
}

value_of() { plutil -extract "$2" raw -o - "$1/Contents/Info.plist" 2>/dev/null || true; }

install_update() {
  local tries=0
  while kill -0 "$parent_pid" 2>/dev/null; do
    tries=$((tries + 1))
    if [ "$tries" -gt 60 ]; then fail 'Vostrel did not quit within the update safety window.'; fi
    sleep 0.5
  done

  rm -rf "$staging_path"
  mkdir -p "$staging_path"
  ditto -x -k "$artifact_path" "$staging_path" || fail 'Could not extract the update archive.'
  local found
  found="$(find "$staging_path" -maxdepth 3 -type d -name '*.app' -prune -print)"
  found=${'$'}{found%%$'\n'*}
  if [ -z "$found" ]; then fail 'The update archive did not contain a macOS app bundle.'; fi

  if [ "$(value_of "$found" CFBundleIdentifier)" != "$bundle_identifier" ]; then
    fail 'The update bundle identity did not match Vostrel.'
  fi
  if [ "$(value_of "$found" CFBundleShortVersionString)" != "$target_version" ] &&
    [ "$(value_of "$found" CFBundleVersion)" != "$target_version" ]; then
    fail 'The update bundle version did not match the downloaded version.'
  fi
  local executable
  executable="$(value_of "$found" CFBundleExecutable)"
  if [ -z "$executable" ] || [ ! -f "$found/Contents/MacOS/$executable" ]; then
    fail 'The update bundle executable was missing.'
  fi

  codesign --verify --deep --strict "$found" ||
    fail 'The update bundle signature could not be verified.'
  # Any valid signature passes that; only our own meets what the installed application demands.
  local requirement
  requirement="$(codesign -d -r- "$app_bundle_path" 2>/dev/null | sed -n 's/^.*designated => //p' || true)"
  case "$requirement" in
    '' | cdhash*) ;;
    *)
      codesign --verify "-R=$requirement" "$found" ||
        fail 'The update bundle signature could not be verified.'
      ;;
  esac

  if exists "$backup_path"; then fail 'A backup path already exists; refusing to overwrite it.'; fi
  if exists "$new_app_path"; then
    fail 'A staged update path already exists; refusing to overwrite it.'
  fi
  has_staged=yes
  # One that is killed outright runs no trap.
  (while kill -0 $$ 2>/dev/null; do sleep 0.2; done; restore) &
  mv "$found" "$new_app_path" || fail 'Could not stage the verified update app.'
  mv "$app_bundle_path" "$backup_path" || fail 'Could not create a backup of the current app.'
  mv "$new_app_path" "$app_bundle_path" || fail 'Could not move the verified update into place.'
  xattr -dr com.apple.quarantine "$app_bundle_path" 2>/dev/null || true
  journal installed ''
  rm -rf "$install_folder"
  open "$app_bundle_path"
  exit 0
}

install_update
`;

/** Returns a script that replaces the application after it has quit, and opens the new version. */
export function createInstallScript(options: InstallScriptOptions): string {
  // The names must match those used in `STEPS`. Under `set -u`, a variable that is missing here
  // would stop the script where it is first read.
  const shellVariables = {
    journal_path: options.journalPath,
    target_version: options.targetVersion,
    artifact_path: options.artifactPath,
    app_bundle_path: options.appBundlePath,
    backup_path: options.backupPath,
    new_app_path: options.newAppPath,
    staging_path: options.stagingPath,
    install_folder: options.installFolder,
    bundle_identifier: options.bundleIdentifier,
  };
  // The script writes these values to its journal, which is a JSON file. They are therefore passed as JSON too.
  const journalFields = {
    target_version: options.targetVersion,
    artifact_path: options.artifactPath,
    app_bundle_path: options.appBundlePath,
    backup_path: options.backupPath,
    staging_path: options.stagingPath,
    helper_script_path: options.helperScriptPath,
    started_at: options.startedAt,
  };
  // The variables must precede `STEPS`, whose last line starts the work. Version 1.3.0 arrives
  // twice: as plain text in `target_version` for comparisons, and with its JSON quotes in
  // `target_version_json` for the journal. The two numbers need no quoting. With `set -e`, an
  // unhandled failure ends the script and triggers its exit trap, which is why steps that may fail
  // harmlessly end in `|| true`.
  return [
    '#!/bin/bash',
    'set -euo pipefail',
    `export PATH=${quoteForShell(options.toolFolders ?? SYSTEM_TOOLS)}`,
    ...Object.entries(shellVariables).map(([name, text]) => `${name}=${quoteForShell(text)}`),
    ...Object.entries(journalFields).map(
      ([name, text]) => `${name}_json=${quoteForShell(JSON.stringify(text))}`,
    ),
    `parent_pid=${Math.trunc(options.parentPid)}`,
    `attempt=${Math.trunc(options.attempt)}`,
    STEPS,
  ].join('\n');
}
