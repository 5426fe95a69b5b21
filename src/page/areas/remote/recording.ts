/*
 * Plays a host with three known workspaces, one for each of the states connected, failed and
 * disconnected, so the pages can be shown without a real host. Attaching a fourth goes through its
 * progress steps and then fails.
 */
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import { record } from "../../host/recording.ts";

/**
 * The digit is repeated to fill the id, so number 1 gives 32 ones, and the cwd is built from that
 * id. Numbers must differ and have one digit to keep this length. Fields in more come last and
 * override "disconnected".
 */
function workspace(number: number, target: RemoteTarget, root: string, more: Partial<RemoteWorkspace>) {
  const id = String(number).repeat(32);
  const state = { status: "disconnected", serverId: "server", ...more } as const;
  return { id, target, root, cwd: `vorq-remote://${id}`, label: "", ...state };
}

const estufa = { kind: "ssh", host: "estufa", user: "ana" } as const;
/**
 * Attaching replaces this array, and "app/remote/list" answers through a function so that it reads
 * the current one.
 */
let workspaces: RemoteWorkspace[] = [
  workspace(1, estufa, "/srv/dados", { status: "connected" }),
  workspace(2, { kind: "docker", container: "ensaio-web" }, "/app", {
    ...{ status: "error", error: "The Docker container is not running" },
  }),
  workspace(3, { kind: "ssh", host: "arquivo", user: "ana", port: 2222 }, "~/fotos", {}),
];

const withSecrets = (id: string, label: string) => ({ id, label, hasCredentials: true });

export const start = record({
  answers: {
    "workspace/recents": { dirs: ["/home/ana/projetos/bancada"] },
    "git/info": {},
    "app/environments/list": () => new Promise(() => {}),
    "app/remote/list": () => ({ workspaces }),
    "app/remote/provisioning": {
      skills: [{ id: "pdf", label: "pdf" }],
      plugins: [withSecrets("relatorios@loja", "relatorios")],
      mcpServers: [withSecrets("estoque", "estoque")],
      providers: [withSecrets("desktop-account", "Usar minha conta até o runtime remoto parar")],
    },
    "app/remote/attach": async ({ target, root }, { wait, tell }) => {
      const steps = [
        "Conectando ao destino…",
        "Verificando o runtime remoto…",
        "Iniciando o runtime remoto…",
      ];
      // Taken before the loop, so each step replaces the fourth entry instead of adding another.
      // The list changes before the event is told, so whoever reads it in response finds the new
      // progress.
      const others = workspaces;
      for (const progress of steps) {
        workspaces = [...others, workspace(4, target, root, { status: "connecting", progress })];
        tell({ kind: "remote-changed" });
        await wait(1500);
      }
      // Reached after three waits of 1500 ms, so the attempt fails after about 4.5 seconds.
      throw new Error("Remote command failed (255): Host key verification failed.");
    },
    "app/remote/cancel": {},
    "app/remote/disconnect": {},
    "app/remote/reconnect": {},
    "app/remote/forget": {},
  },
});
