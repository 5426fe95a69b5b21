import { computeSecretsCreateComputeSecret } from "../funcs/computeSecretsCreateComputeSecret.ts";
import { computeSecretsDeleteComputeSecret } from "../funcs/computeSecretsDeleteComputeSecret.ts";
import { computeSecretsGetComputeSecret } from "../funcs/computeSecretsGetComputeSecret.ts";
import { computeSecretsListComputeSecrets } from "../funcs/computeSecretsListComputeSecrets.ts";
import { group } from "../lib/group.ts";

/** Secret values for containers. */
export class ComputeSecrets extends group({
  listComputeSecrets: computeSecretsListComputeSecrets,
  createComputeSecret: computeSecretsCreateComputeSecret,
  deleteComputeSecret: computeSecretsDeleteComputeSecret,
  getComputeSecret: computeSecretsGetComputeSecret,
}) {}
