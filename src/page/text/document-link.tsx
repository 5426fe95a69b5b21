import { createContext } from "preact";
import { useContext } from "preact/hooks";
import { canPreviewDocumentPath } from "../../shared/documents/documents.ts";

/** Opens a document that a text names; absent where there is no folder that it could lie in. */
export const DocumentOpener = createContext<((path: string) => void) | null>(null);

/** Code in a line of text. The name of a document opens it. */
export function CodeSpan({ code }: { code: string }) {
  const open = useContext(DocumentOpener);
  if (!open || !canPreviewDocumentPath(code)) return <code>{code}</code>;
  return (
    <button type="button" class="document-link" data-inner tabIndex={-1} onClick={() => open(code)}>
      <code>{code}</code>
    </button>
  );
}
