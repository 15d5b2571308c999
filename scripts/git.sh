#!/bin/sh
# Runs the system's git. If it is older than version 2.42, adds the option "worktree add --orphan", which
# creates a worktree with a branch that has no commit yet. The build inserts the path of the system's git.
git=@git@
[ -x "$git" ] || {
  echo 'Git is not installed. Install it, then try again.' >&2
  exit 127
}

case " $* " in
*' worktree add '*) ;;
*) exec "$git" "$@" ;;
esac

# Finds the command, which follows git's own options.
place=0 takes_value=
for word; do
  place=$((place + 1))
  if [ "$takes_value" ]; then
    takes_value=
    continue
  fi
  case $word in
  -C | -c | --config-env | --namespace) takes_value=yes ;;
  # Another repository was specified, which only the system's git supports.
  --git-dir* | --work-tree*) exec "$git" "$@" ;;
  -*) ;;
  *) break ;;
  esac
done
eval "next=\${$((place + 1))-}"
[ "$word $next" = 'worktree add' ] && [ -z "$GIT_DIR" ] || exec "$git" "$@"
case $("$git" worktree add -h 2>&1) in
*--orphan*) exec "$git" "$@" ;;
esac

index=0 orphan= branch= path= value_of=
for word; do
  index=$((index + 1))
  [ "$index" -le "$((place + 1))" ] && continue
  case $value_of:$word in
  branch:*) branch=$word value_of= ;;
  reason:*) value_of= ;;
  :-h)
    "$git" "$@"
    status=$?
    echo '    --orphan              create an unborn branch'
    exit "$status"
    ;;
  :--orphan) orphan=yes ;;
  :-b | :-B) value_of=branch ;;
  :--reason) value_of=reason ;;
  :-*) ;;
  *) path=${path:-$word} ;;
  esac
done
[ "$orphan" ] && [ "$path" ] || exec "$git" "$@"

# Keeps only git's own options as arguments.
index=0
for word; do
  shift
  index=$((index + 1))
  [ "$index" -lt "$place" ] && set -- "$@" "$word"
done

: "${branch:=$(basename "$path")}"
"$git" check-ref-format --branch "$branch" >/dev/null || exit
if "$git" "$@" show-ref --verify --quiet "refs/heads/$branch"; then
  echo "fatal: a branch named '$branch' already exists" >&2
  exit 128
fi
# Creates an empty commit, because git can't create a worktree without one. The branch won't contain it.
tree=$("$git" "$@" hash-object -w -t tree /dev/null) || exit
commit=$("$git" "$@" -c user.name=git -c user.email=git commit-tree -m empty "$tree") || exit
"$git" "$@" worktree add --quiet --detach --no-checkout -- "$path" "$commit" || exit
"$git" "$@" -C "$path" symbolic-ref HEAD "refs/heads/$branch" &&
  "$git" "$@" -C "$path" read-tree --empty && exit
status=$?
"$git" "$@" worktree remove --force -- "$path"
exit "$status"
