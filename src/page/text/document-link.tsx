import { type ComponentChildren, createContext } from "preact";
import { useContext } from "preact/hooks";
import { canPreviewDocumentPath } from "../../shared/documents/documents.ts";

/** Opens a document named in a text; null where there is no folder to look in. */
export const DocumentOpener = createContext<((path: string) => void) | null>(null);

/** Inline code. The name of a document becomes a link that opens it. */
export const CodeSpan = ({ code }: { code: string }) => (
  <DocumentLink path={code}>
    <code>{code}</code>
  </DocumentLink>
);

/** Opens a document; for another path, or where nothing can open it, the content stays as it is. */
export function DocumentLink({ path, children }: { path: string; children: ComponentChildren }) {
  const open = useContext(DocumentOpener);
  if (!open || !canPreviewDocumentPath(path)) return children;
  return (
    <button type="button" class="document-link" data-inner tabIndex={-1} onClick={() => open(path)}>
      {children}
    </button>
  );
}
