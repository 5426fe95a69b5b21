import { record, shellAfter } from "../../host/recording.ts";

const IDLE = { signingIn: false, userCode: "", verificationUrl: "", error: null, errorKind: null };

/** No one is signed in. The sign-in goes through its steps by itself. */
export const signIn = record({
  settings: { hasSession: false, sessionUser: null },
  answers: {
    "app/auth/signIn": (_, play) => {
      play.tell({ kind: "auth", state: { ...IDLE, signingIn: true, revision: 0 } });
      play.tell({
        kind: "auth",
        state: {
          ...IDLE,
          signingIn: true,
          userCode: "WXYZ-1234",
          verificationUrl: "gateway.example/device",
          revision: 0,
        },
      });
      return {};
    },
    "app/auth/cancel": (_, play) => {
      play.tell({ kind: "auth", state: { ...IDLE, revision: 0 } });
      return {};
    },
    // The person has confirmed the code.
    "app/auth/reopen": (_, play) => {
      play.change({ hasSession: true });
      play.tell({ kind: "auth", state: { ...IDLE, revision: 1 } });
      return {};
    },
    "app/connection/test": { ok: false, error: "Entre com sua conta ou configure uma chave de API." },
    "app/auth/useApiKey": () => {
      throw new Error("Informe uma chave de API válida.");
    },
  },
});

export const withApiKey = record({
  settings: { hasSession: false, hasApiKey: true, sessionUser: null },
  answers: {},
});

export const waiting = record({
  ...signIn,
  later: [
    shellAfter(0, {
      kind: "auth",
      state: {
        ...IDLE,
        signingIn: true,
        userCode: "WXYZ-1234",
        verificationUrl: "gateway.example/device",
        revision: 0,
      },
    }),
  ],
});
