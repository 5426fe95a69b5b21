import { useRef } from "preact/hooks";
import { IconButton } from "../icon-button.tsx";
import { focusConsole } from "../keyboard/regions.ts";

interface FilePickerProps {
  name: string;
  /** The file types to offer; all when absent. */
  accept?: string;
  take: (files: readonly File[]) => void;
}

/** A button that adds files to the message. */
export function FilePicker({ name, accept, take }: FilePickerProps) {
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton icon="clip" name={name} press={() => picker.current?.click()} />
      <input
        ref={picker}
        type="file"
        accept={accept}
        multiple
        hidden
        onCancel={() => void focusConsole()}
        onChange={(event) => {
          const files = [...(event.currentTarget.files ?? [])];
          // Cleared, so that the same file can be chosen again.
          event.currentTarget.value = "";
          focusConsole();
          if (files.length > 0) take(files);
        }}
      />
    </>
  );
}
