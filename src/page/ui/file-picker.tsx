import { useRef } from "preact/hooks";
import { Icon } from "./icons.tsx";
import { focusConsole } from "./regions.ts";

interface FilePickerProps {
  name: string;
  /** Which types are offered; all when absent. */
  accept?: string;
  take: (files: readonly File[]) => void;
}

/** A button that adds files to what is being written. */
export function FilePicker({ name, accept, take }: FilePickerProps) {
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <button
        type="button"
        class="button only-icon"
        aria-label={name}
        title={name}
        onClick={() => picker.current?.click()}
      >
        <Icon name="clip" />
      </button>
      <input
        ref={picker}
        type="file"
        accept={accept}
        multiple
        hidden
        onChange={(event) => {
          const files = [...(event.currentTarget.files ?? [])];
          // So that the same file can be picked again.
          event.currentTarget.value = "";
          focusConsole();
          if (files.length > 0) take(files);
        }}
      />
    </>
  );
}
