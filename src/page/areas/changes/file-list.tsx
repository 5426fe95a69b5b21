/*
 * Draws files as rows that can be opened and, where the caller allows it, picked. The rows hold
 * neither state themselves: they report through `show` and `pick`, and the caller answers with new
 * props. The list's own state is how many rows it shows, which grows by a fixed step with the
 * button at the end.
 */
import type { ComponentChildren } from "preact";
import { useState } from "preact/hooks";
import { useCurrentInSight } from "../../ui/current-row.ts";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { texts } from "./texts.ts";

/**
 * The path is also the row's key, so it must occur only once in a list.
 */
interface ListedFile {
  path: string;
  /** Absent when files can't be selected. */
  isPicked?: boolean;
  /** What happened to the file; shown at the right. */
  outcome: ComponentChildren;
}

/** Thousands of rows at once would block the window. */
const SHOWN_AT_ONCE = 300;

interface FileListProps {
  files: readonly ListedFile[];
  open: string | undefined;
  show: (path: string) => void;
  pick?: (path: string, isPicked: boolean) => void;
}

/** A list with one row for each file. Enter opens it, the space bar selects it. */
export function FileList({ files, open, show, pick }: FileListProps) {
  const list = useRoving<HTMLUListElement>();
  const [most, setMost] = useState(SHOWN_AT_ONCE);
  useCurrentInSight(list, open);
  return (
    <ul class="files" ref={list} aria-label={texts.files()}>
      {files.slice(0, most).map(({ path, isPicked, outcome }) => {
        // "src/a.ts" gives the name "a.ts" and leaves "src/" for the faint part. Without a slash,
        // lastIndexOf returns -1, so the name is the whole path and the faint part is empty.
        const name = path.slice(path.lastIndexOf("/") + 1);
        return (
          <li
            key={path}
            class="file"
            data-stop
            tabIndex={-1}
            aria-current={path === open || undefined}
            aria-label={isPicked === undefined ? path : texts.file(path, isPicked)}
            onKeyDown={(event) => {
              // Keys pressed in the checkbox or the button bubble up to here. They handle the
              // space bar themselves, so without the check on the target one press would count
              // twice.
              if (event.key !== " " || event.target !== event.currentTarget) return;
              // The space bar would otherwise scroll the page.
              event.preventDefault();
              pick?.(path, !isPicked);
            }}
          >
            {isPicked !== undefined && (
              <input
                type="checkbox"
                data-inner
                tabIndex={-1}
                aria-label={texts.include(path)}
                checked={isPicked}
                onChange={(event) => pick?.(path, event.currentTarget.checked)}
              />
            )}
            <button type="button" data-main data-inner tabIndex={-1} title={path} onClick={() => show(path)}>
              <span class="path">
                <span class="faint cut">{path.slice(0, path.length - name.length)}</span>
                <span class="cut">{name}</span>
              </span>
              <span class="number">{outcome}</span>
            </button>
          </li>
        );
      })}
      {files.length > most && (
        <li data-stop tabIndex={-1}>
          <button
            type="button"
            class="button"
            data-main
            tabIndex={-1}
            onClick={() => setMost(most + SHOWN_AT_ONCE)}
          >
            {texts.more(files.length - most)}
          </button>
        </li>
      )}
    </ul>
  );
}

export function Counts({ added, removed }: { added: number; removed: number }) {
  // The space between the two spans is kept because they stand on the same line.
  return (
    <>
      <span class="added">+{added}</span> <span class="removed">−{removed}</span>
    </>
  );
}
