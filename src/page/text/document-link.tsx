import { createContext } from "preact";
import { useContext } from "preact/hooks";
import { canPreviewDocumentPath } from "../../shared/documents/documents.ts";

/** Opens a document named in a text; null where there is no folder to look in. */
export const DocumentOpener = createContext<((path: string) => void) | null>(null);

/** Inline code. The name of a document becomes a link that opens it. */
export function CodeSpan({ code }: { code: string }) {
  const open = useContext(DocumentOpener);
  if (!open || !canPreviewDocumentPath(code)) return <code>{code}</code>;
  return (
    <button type="button" class="document-link" data-inner tabIndex={-1} onClick={() => open(code)}>
      <code>{code}</code>
    </button>
  );
}
