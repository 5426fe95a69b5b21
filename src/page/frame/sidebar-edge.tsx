/*
 * Ties the sidebar's right edge to the layout's stored width: the usual width serves while none is
 * stored, and each resize writes the new one back.
 */
import { shellCopy } from "../language.ts";
import { SIDEBAR_WIDTH } from "../store/kept/layout.ts";
import { useWorkbench } from "../store/workbench.ts";
import { Edge } from "./edge.tsx";

export function SidebarEdge() {
  const { layout } = useWorkbench();
  return (
    <Edge
      label={shellCopy.resizeSidebar()}
      width={layout.sidebarWidth.value ?? SIDEBAR_WIDTH.usual}
      least={SIDEBAR_WIDTH.least}
      most={SIDEBAR_WIDTH.most}
      grows="right"
      resize={(width) => {
        layout.sidebarWidth.value = width;
      }}
    />
  );
}
