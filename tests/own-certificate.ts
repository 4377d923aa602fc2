const pem = (kind: string, content: string) => `-----BEGIN ${kind}-----\n${content}\n-----END ${kind}-----`;
const cert = pem(
  'CERTIFICATE',
  'MIIBJzCBzaADAgECAhRmLv1WjOodQtX1bGlC8wKko0ojYzAKBggqhkjOPQQDAjAAMCAXDTAwMDEwMTAwMDAwMFoYDzk5OTkxMjMxMjM1OTU5WjAAMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEK3Lnjna87icAOXdrFdYTtNsMRs/j2xCz1Q53kDkCoyfOiBpgcnOqQXCa8Dd91bx+tpXT7Qa38DrDuJus+5LGOqMjMCEwEQYDVR0RBAowCIIGYS50ZXN0MAwGA1UdEwQFMAMBAf8wCgYIKoZIzj0EAwIDSQAwRgIhAKlqKuJOrXlhj4NtzuSjy5aOqbXDoWWnFuwi7Y4M2evHAiEAuEfrUXa321Y36iQyilUP9NkDOZhdeUC+VZjCph4d454=',
);
const key = pem(
  'PRIVATE KEY',
  'MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg0Ry8YraVp57FQMZN0ABXMlIqODjra3l+noo8kzX5ynKhRANCAAQrcueOdrzuJwA5d2sV1hO02wxGz+PbELPVDneQOQKjJ86IGmByc6pBcJrwN33VvH62ldPtBrfwOsO4m6z7ksY6',
);

/** For servers of tests: signed by itself, for a.test, and valid for all time. */
export const ownCertificate = { key, cert };
